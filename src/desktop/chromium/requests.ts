/**
 * What becomes of a window's requests. The page's own address has no server: its files are handed in
 * here. The one server that the page may call gets the headers that let the page read its replies.
 */
import { randomUUID } from 'node:crypto';
import { NEVER_REPEATED } from '../../shared/channels.ts';
import { shouldAllowNavigation } from '../../shared/links.ts';
import { type PageFile, readPageFile } from './page-files.ts';
import type { Session } from './pipe.ts';
import { sendOnce } from './send-once.ts';

export interface Site {
  /** Where the page lives. */
  readonly origin: string;
  /** Its files, or null when a development server has them. */
  readonly folder: string | null;
  /** The origin of the one server that the page may call whatever headers it answers with. */
  readonly server: string | null;
}

interface Header {
  name: string;
  value: string;
}

interface Paused {
  requestId: string;
  request: {
    url: string;
    method: string;
    headers: Record<string, string>;
    postDataEntries?: { bytes?: string }[];
  };
  frameId: string;
  resourceType: string;
  responseStatusCode?: number;
  responseHeaders?: Header[];
}

const BYTES = '/.bytes/';

const PERMISSIONS = /^access-control-(allow-(origin|credentials)|expose-headers)$/i;

/** A browser refuses a reply with two of these, so ours take the place of what is there. */
const readableBy = (origin: string, headers: Header[]): Header[] => [
  ...headers.filter(({ name }) => !PERMISSIONS.test(name)),
  { name: 'access-control-allow-origin', value: origin },
  { name: 'access-control-expose-headers', value: '*' },
];

const preflightAnswer = (origin: string, asked: Record<string, string>): Header[] => [
  { name: 'access-control-allow-origin', value: origin },
  { name: 'access-control-allow-methods', value: asked['Access-Control-Request-Method'] ?? '*' },
  { name: 'access-control-allow-headers', value: asked['Access-Control-Request-Headers'] ?? '*' },
  { name: 'access-control-allow-private-network', value: 'true' },
  { name: 'access-control-max-age', value: '7200' },
];

const PASSED_ON = /^(authorization|content-type)$/i;

/** As the page writes them into an address. Decoding whatever it asks for could fail. */
const MUST_REACH_ONCE = new Set([...NEVER_REPEATED].map(encodeURIComponent));

const mustReachOnce = (url: string): boolean => MUST_REACH_ONCE.has(url.slice(url.lastIndexOf('/') + 1));

export class Requests {
  /** Settles once the browser treats requests as the site now says. */
  settled: Promise<unknown> = Promise.resolve();
  private readonly offers = new Map<string, PageFile>();

  constructor(
    private readonly session: Session,
    private readonly site: Site,
    /** The window's own frame, and the address it shows. */
    private readonly top: { readonly frameId: string; readonly address: string },
  ) {
    session.on('Fetch.requestPaused', paused => void this.decide(paused));
  }

  /** Call it again when the site has changed. */
  apply(): Promise<unknown> {
    const { origin, folder, server } = this.site;
    const patterns: {
      urlPattern: string;
      resourceType?: 'Document';
      requestStage?: 'Request' | 'Response';
    }[] = [
      { urlPattern: `${origin}${folder === null ? BYTES : '/'}*` },
      { urlPattern: '*', resourceType: 'Document' },
    ];
    if (server !== null) {
      patterns.push({ urlPattern: `${server}/*`, requestStage: 'Response' });
      // Each call has an address of its own, whose first use would wait for the server's permission.
      // Uploads go elsewhere: a paused request costs as much as its body is long.
      patterns.push({ urlPattern: `${server}/rpc/*`, requestStage: 'Request' });
    }
    this.settled = this.session.tell('Fetch.enable', { patterns });
    return this.settled;
  }

  /** Puts bytes where the page can fetch them once: ten times faster than a text that holds them. */
  offer(bytes: Uint8Array): string {
    const address = `${BYTES}${randomUUID()}`;
    this.offers.set(address, { type: 'application/octet-stream', bytes });
    return address;
  }

  private async decide(paused: Paused): Promise<void> {
    const { requestId, request, frameId, resourceType, responseStatusCode } = paused;
    const { origin, folder, server } = this.site;
    const url = new URL(request.url);
    const fromTop = frameId === this.top.frameId;
    // A request never tells the part after "#".
    const address = this.top.address.replace(/#.*/, '');
    if (fromTop && resourceType === 'Document' && !shouldAllowNavigation(address, url.href)) {
      this.session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    } else if (url.origin === origin && (folder !== null || url.pathname.startsWith(BYTES))) {
      await this.serve(requestId, url.pathname);
    } else if (url.origin === server && fromTop && request.headers.Origin === origin) {
      this.permit(paused);
    } else if (responseStatusCode === undefined) {
      this.session.tell('Fetch.continueRequest', { requestId });
    } else {
      this.session.tell('Fetch.continueResponse', { requestId });
    }
  }

  private async serve(requestId: string, pathname: string): Promise<void> {
    const offered = this.offers.get(pathname);
    this.offers.delete(pathname);
    const { folder } = this.site;
    const file = offered ?? (folder === null ? null : await readPageFile(folder, pathname));
    this.session.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: file ? 200 : 404,
      responseHeaders: [
        { name: 'content-type', value: file?.type ?? 'text/plain' },
        { name: 'cache-control', value: 'no-store' },
      ],
      body: Buffer.from(file?.bytes ?? '').toString('base64'),
    });
  }

  private permit({ requestId, request, responseStatusCode, responseHeaders = [] }: Paused): void {
    const { origin } = this.site;
    if (request.method === 'OPTIONS') {
      const responseHeaders = preflightAnswer(origin, request.headers);
      this.session.tell('Fetch.fulfillRequest', { requestId, responseCode: 204, responseHeaders });
    } else if (responseStatusCode === undefined) {
      if (!request.postDataEntries || !mustReachOnce(request.url)) {
        this.session.tell('Fetch.continueRequest', { requestId });
        return;
      }
      void this.passOn(requestId, request, request.postDataEntries);
    } else {
      this.session.tell('Fetch.continueResponse', {
        requestId,
        responseCode: responseStatusCode,
        responseHeaders: readableBy(origin, responseHeaders),
      });
    }
  }

  /** Sends a request from here, where nothing sends it once more when its connection breaks. */
  private async passOn(
    requestId: string,
    { url, method, headers }: Paused['request'],
    body: { bytes?: string }[],
  ): Promise<void> {
    try {
      const reply = await sendOnce(url, {
        method,
        headers: Object.fromEntries(Object.entries(headers).filter(([name]) => PASSED_ON.test(name))),
        body: Buffer.concat(body.map(({ bytes = '' }) => Buffer.from(bytes, 'base64'))),
      });
      const type = { name: 'content-type', value: reply.type };
      this.session.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode: reply.status,
        responseHeaders: readableBy(this.site.origin, [type]),
        body: reply.body.toString('base64'),
      });
    } catch {
      this.session.tell('Fetch.failRequest', { requestId, errorReason: 'ConnectionFailed' });
    }
  }
}
