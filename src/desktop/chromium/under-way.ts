/**
 * Which requests of a window are under way. To a server without TLS a browser opens six connections, and whatever else
 * it is asked waits for one of them, behind reads that may never be answered.
 */
import type { Session } from './pipe.ts';

/** One is left to files. */
const FOR_READS = 5;
/** They are too large to pass through the host. */
const FILES = /\/api\/(peek|download|voice\/[^/]+)$/;

export class UnderWay {
  /** What the browser carries, and some that has ended. */
  private readonly carried = new Set<string>();
  private looking: Promise<void> | undefined;

  constructor(private readonly session: Session) {}

  /** Whether the browser can send this read to the box at once. It counts as under way then. */
  async hasRoomFor(requestId: string, { protocol, pathname }: URL): Promise<boolean> {
    if (protocol === 'https:') return true;
    const isFull = () => this.carried.size >= FOR_READS && !FILES.test(pathname);
    if (isFull()) {
      // A chat asks for many things at once: they share a look.
      this.looking ??= this.forgetEnded();
      await this.looking;
    }
    if (isFull()) return false;
    this.carried.add(requestId);
    return true;
  }

  private async forgetEnded(): Promise<void> {
    const look = async (requestId: string) => {
      if (!(await this.has(requestId))) this.carried.delete(requestId);
    };
    await Promise.all([...this.carried].map(look));
    this.looking = undefined;
  }

  /**
   * Whether the page still waits for a request's answer. Nothing tells when it has ended or was given up, but then the
   * browser no longer knows its id, and says so ahead of its other reasons for not giving a body.
   */
  async has(requestId: string): Promise<boolean> {
    try {
      await this.session.send('Fetch.getResponseBody', { requestId });
      return true;
    } catch (error) {
      return !String(error).includes('Invalid InterceptionId');
    }
  }
}
