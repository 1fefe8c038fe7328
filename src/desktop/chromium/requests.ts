/**
 * What becomes of a window's requests. The page's own address has no server: its files are handed in here, and what it
 * asks of the box there is led to the box. So the browser needs nobody's leave for it, which would cost a question
 * ahead of each call. Only large files go to the box directly, and its replies get the headers that let the page read
 * them.
 */
import { randomUUID } from 'node:crypto';
import { buffer } from 'node:stream/consumers';
import { externalUrlOrNull, shouldAllowNavigation } from '../../shared/outgoing-links.ts';
import { LED_ON } from '../../shared/transport.ts';
import { NoConnectionError } from '../net/request.ts';
import { sendDirectly } from '../net/send.ts';
import { onlyReads } from './only-reads.ts';
import { type PageFile, readPageFile } from './page-files.ts';
import type { Session } from './pipe.ts';
import { UnderWay } from './under-way.ts';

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
    hasPostData?: boolean;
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

const PASSED_ON = /^(authorization|accept|content-type|x-.+)$/i;
/** These tell of a connection that the page never sees. */
const OF_THE_LINE = /^(connection|keep-alive|transfer-encoding|content-length)$/;

/** The browser has words for the usual statuses only, and hands in no reply without any. */
const PHRASE = 'Answered';

const UPLOAD = '/api/upload';
/** What the frame that sends files asks for. */
const SENDER = '/api/version';

/** A page may use all that it brings along, and nothing else. */
const OWN_CONTENT = "default-src 'unsafe-inline' 'unsafe-eval' data: blob:";

/** How soon a request of ours ends when its page has given it up. */
const LOOK_MS = 2000;

/** Whether a server's own answer to a preflight lets the request through. */
function permits(origin: string, { request, responseStatusCode = 0, responseHeaders = [] }: Paused): boolean {
  const listIn = (text = '') => text.toLowerCase().split(/\s*,\s*/);
  const allowed = (what: string) =>
    listIn(responseHeaders.find(({ name }) => name.toLowerCase() === `access-control-allow-${what}`)?.value);
  const asked = listIn(request.headers['Access-Control-Request-Headers']);
  return (
    responseStatusCode < 300 &&
    ['*', origin].includes(allowed('origin').join()) &&
    asked.every(name => allowed('headers').includes(name))
  );
}

export class Requests {
  /** Settles once the browser treats requests as the site now says. */
  settled: Promise<unknown> = Promise.resolve();
  private readonly offers = new Map<string, PageFile>();
  /** Servers that the host is calling through this window, once for each request. */
  private readonly admitted: string[] = [];
  /** The server, if it has shown that it lets the page upload without our help. */
  private takesUploads: string | null = null;
  private readonly underWay: UnderWay;

  constructor(
    private readonly session: Session,
    private readonly site: Site,
    /** The window's own frame, and the address it shows. */
    private readonly top: { readonly frameId: string; readonly address: string },
  ) {
    this.underWay = new UnderWay(session);
    session.on('Fetch.requestPaused', paused => void this.decide(paused));
  }

  /** Call it again when the site has changed. */
  apply(): Promise<unknown> {
    const { origin, folder, server } = this.site;
    const own = folder === null ? [BYTES, LED_ON] : ['/'];
    const patterns: {
      urlPattern: string;
      resourceType?: 'Document';
      requestStage?: 'Request' | 'Response';
    }[] = [
      ...own.map(path => ({ urlPattern: `${origin}${path}*` })),
      { urlPattern: '*', resourceType: 'Document' },
      { urlPattern: 'http*', resourceType: 'Document', requestStage: 'Response' },
    ];
    // A request that is paused before it leaves costs as much as its body is long.
    if (server !== null && server !== this.takesUploads)
      patterns.push({ urlPattern: `${server}*${UPLOAD}*`, requestStage: 'Response' });
    this.settled = this.session.tell('Fetch.enable', { patterns });
    return this.settled;
  }

  /** Lets the window call another server until `request` has settled. */
  async admitting<Result>(server: string, request: () => Promise<Result>): Promise<Result> {
    this.admitted.push(server);
    try {
      return await request();
    } finally {
      this.admitted.splice(this.admitted.indexOf(server), 1);
    }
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
    } else if (url.origin === origin && url.pathname.startsWith(LED_ON)) {
      await this.leadOn(paused, url);
    } else if (url.origin === origin && (folder !== null || url.pathname.startsWith(BYTES))) {
      await this.serve(requestId, url.pathname);
    } else if (url.origin === server && fromTop && request.headers.Origin === origin) {
      await this.permitUpload(paused, url);
    } else if (responseStatusCode === undefined) {
      this.session.tell('Fetch.continueRequest', { requestId });
    } else if (resourceType === 'Document' && !fromTop && !isFollowed(paused)) {
      await this.confine(paused, url);
    } else {
      this.session.tell('Fetch.continueResponse', { requestId });
    }
  }

  private async leadOn(paused: Paused, { pathname, search }: URL): Promise<void> {
    const { requestId, request, frameId, resourceType } = paused;
    const address = externalUrlOrNull(pathname.slice(LED_ON.length) + search);
    const target = address === null ? null : new URL(address);
    const isAdmitted = target !== null && this.admitted.includes(target.origin);
    const isAsked = frameId === this.top.frameId && /^(Fetch|XHR)$/.test(resourceType);
    if (!target || !isAsked || !(isAdmitted || target.origin === this.site.server)) {
      this.session.tell('Fetch.failRequest', { requestId, errorReason: 'AccessDenied' });
    } else if (isAdmitted || !isWhole(request)) {
      this.session.tell('Fetch.continueRequest', { requestId, url: target.href });
    } else {
      const reads = onlyReads(request.method, target.pathname);
      if (reads && (await this.underWay.hasRoomFor(requestId, target)))
        this.session.tell('Fetch.continueRequest', { requestId, url: target.href });
      else await this.passOn(paused, target, reads);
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

  /**
   * Hands in a frame's page anew, with a policy that keeps it from every server: the browser overlooks one that is only
   * added to a reply. The frame that sends files needs its server, so it gets a text, in which nobody's scripts run.
   */
  private async confine({ requestId, responseStatusCode = 0, responseHeaders = [] }: Paused, url: URL) {
    const sendsFiles = url.origin === this.site.server && url.pathname.endsWith(SENDER);
    try {
      const { body, base64Encoded } = await this.session.send('Fetch.getResponseBody', { requestId });
      await this.session.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: responseStatusCode,
        responsePhrase: PHRASE,
        responseHeaders: sendsFiles
          ? [{ name: 'content-type', value: 'text/plain' }]
          : [...responseHeaders, { name: 'content-security-policy', value: OWN_CONTENT }],
        body: base64Encoded ? body : Buffer.from(body).toString('base64'),
      });
    } catch {
      this.session.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' });
    }
  }

  private async permitUpload(paused: Paused, url: URL): Promise<void> {
    const { requestId, request, responseStatusCode, responseHeaders = [] } = paused;
    const { origin } = this.site;
    if (request.method === 'OPTIONS') {
      if (permits(origin, paused)) {
        this.takesUploads = url.origin;
        await this.apply();
      }
      const responseHeaders = preflightAnswer(origin, request.headers);
      this.session.tell('Fetch.fulfillRequest', { requestId, responseCode: 204, responseHeaders });
    } else if (responseStatusCode === undefined || isRedirect(paused)) {
      // The line has broken, or the file would go on to another server.
      this.session.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' });
    } else {
      this.session.tell('Fetch.continueResponse', {
        requestId,
        responseCode: responseStatusCode,
        responsePhrase: PHRASE,
        responseHeaders: readableBy(origin, responseHeaders),
      });
    }
  }

  /** Sends a request from here, where nothing sends it once more when its connection breaks. */
  private async passOn({ requestId, request }: Paused, target: URL, mayArriveTwice: boolean): Promise<void> {
    const { method, headers, postDataEntries = [] } = request;
    const givenUp = new AbortController();
    const looking = setInterval(async () => {
      if (!(await this.underWay.has(requestId))) givenUp.abort();
    }, LOOK_MS);
    try {
      const reply = await sendDirectly(target, {
        method,
        signal: givenUp.signal,
        headers: Object.fromEntries(Object.entries(headers).filter(([name]) => PASSED_ON.test(name))),
        body: Buffer.concat(postDataEntries.map(({ bytes = '' }) => Buffer.from(bytes, 'base64'))),
        reuse: true,
      });
      const replyHeaders = Object.entries(reply.headers)
        .filter(([name]) => !OF_THE_LINE.test(name))
        .map(([name, value]) => ({ name, value: String(value) }));
      await this.session.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: reply.status,
        responsePhrase: PHRASE,
        responseHeaders: replyHeaders,
        body: (await buffer(reply.body)).toString('base64'),
      });
    } catch (error) {
      // The browser may know a way to the box that the host doesn't.
      if (mayArriveTwice || error instanceof NoConnectionError)
        this.session.tell('Fetch.continueRequest', { requestId, url: target.href });
      else this.session.tell('Fetch.failRequest', { requestId, errorReason: 'ConnectionFailed' });
    } finally {
      clearInterval(looking);
    }
  }
}

/**
 * For a frame in a process of its own, as widgets are. Its first page has been asked for by ours; another one would
 * only carry away what it has heard.
 */
export function keepAtItsAddress(frame: Session): void {
  frame.on('Fetch.requestPaused', ({ requestId, request }) => {
    if (externalUrlOrNull(request.url) === null) frame.tell('Fetch.continueRequest', { requestId });
    else frame.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  });
  frame.tell('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] });
}

/** Any other reply is shown, whatever its status. */
const isFollowed = ({ responseStatusCode = 0, responseHeaders = [] }: Paused): boolean =>
  [301, 302, 303, 307, 308].includes(responseStatusCode) &&
  responseHeaders.some(({ name, value }) => name.toLowerCase() === 'location' && value !== '');

const isRedirect = ({ responseStatusCode = 0 }: Paused): boolean =>
  responseStatusCode >= 300 && responseStatusCode < 400;

/** A body that lies in a file stays with the browser. */
const isWhole = ({ hasPostData, postDataEntries }: Paused['request']): boolean =>
  !hasPostData || (postDataEntries?.every(({ bytes }) => bytes !== undefined) ?? false);
