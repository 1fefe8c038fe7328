import { boxApi } from '../foundation/api.ts';
import { type Created, createSession } from '../foundation/created-session.ts';

/** Makes a project of the folder, with a first session in it. */
export const createProject = (cwd: string, createDir: boolean): Promise<Created> => {
  const wanted = { cwd, windowName: 'default' };
  return createSession(wanted, () =>
    boxApi().tmuxNewSession({ nameHint: cwd, ...wanted, chatMode: true, createDir }),
  );
};
