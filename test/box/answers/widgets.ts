/** The small pages that agents show. A frame can't carry the token, so their addresses are their secret. */
import { randomUUID } from 'node:crypto';
import { gzipSync } from 'node:zlib';
import type { BoxCore, Family } from '../core.ts';
import { HOME } from '../state.ts';

export const WIDGET_PATH = '/widget/';

const fileOf = (id: string) => `${HOME}/.brelo/widgets/${id}.html`;

export function publishWidget(core: BoxCore, html: string) {
  const id = randomUUID();
  core.state.files.set(fileOf(id), html);
  return { id, url: core.address() + WIDGET_PATH + id };
}

export const widgets = ({ state }: BoxCore): Family => ({
  paths: {
    [`GET ${WIDGET_PATH}:id`]: ({ id }) => {
      const html = state.files.get(fileOf(id));
      if (html === undefined) return { status: 404, json: { error: 'not found' } };
      // As a server in front of the box packs it.
      const headers = { 'content-type': 'text/html; charset=utf-8', 'content-encoding': 'gzip' };
      return { bytes: gzipSync(html), headers };
    },
  },
});
