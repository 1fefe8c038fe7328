import { boxApi } from '../foundation/api.ts';
import { type Created, takeCreated } from '../foundation/created-session.ts';

/** Makes a project of the folder, with a first session in it. */
export const createProject = async (cwd: string, createDir: boolean): Promise<Created> =>
  takeCreated(
    await boxApi().tmuxNewSession({ nameHint: cwd, cwd, windowName: 'default', chatMode: true, createDir }),
  );
