/** A connection to a server as the user's machine wants it made: through its proxy, trusting its authorities. */
import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import net, { type Socket } from 'node:net';
import type { SecureContext } from 'node:tls';
import { getProxyForUrl } from 'proxy-from-env';

/** A firewall that wants us to use a proxy often says nothing at all. */
const PATIENCE_MS = 5000;
const SHORT_PATIENCE_MS = 1000;
const LOOPBACK = /^(localhost|.+\.localhost|127(\.\d+){3}|\[::1\])$/;
const UNKNOWN_AUTHORITY = /^UNABLE_TO_(GET_ISSUER|VERIFY_LEAF)|SELF_SIGNED/;

const hostOf = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, '');
const portOf = ({ port, protocol }: URL) => Number(port) || (protocol === 'https:' ? 443 : 80);

/** Read only when Node's own have failed: it holds the host up for a tenth of a second. */
let authorities: SecureContext | undefined;

async function ready(socket: Socket, event: string, signal: AbortSignal): Promise<Socket> {
  try {
    await once(socket, event, { signal });
    return socket;
  } catch (error) {
    socket.destroy();
    throw error;
  }
}

/** Speaks TLS over the line where the address asks for it. */
async function secured(line: Socket, url: URL, signal: AbortSignal): Promise<Socket> {
  if (url.protocol !== 'https:') return line;
  const { connect } = await import('node:tls');
  const host = hostOf(url);
  const servername = net.isIP(host) ? undefined : host;
  return ready(
    connect({ socket: line, host, servername, secureContext: authorities }),
    'secureConnect',
    signal,
  );
}

const direct = (url: URL, signal: AbortSignal): Promise<Socket> =>
  ready(
    net.connect({ host: hostOf(url), port: portOf(url), noDelay: true, autoSelectFamily: true }),
    'connect',
    signal,
  );

/** Plain HTTP is tunnelled too, so that a proxy's refusal can't be taken for the server's answer. */
async function tunnel(proxy: URL, url: URL, signal: AbortSignal): Promise<Socket> {
  if (!/^https?:$/.test(proxy.protocol)) throw new Error(`a ${proxy.protocol} proxy is not supported`);
  const path = `${url.hostname}:${portOf(url)}`;
  const login = Buffer.from(decodeURIComponent(`${proxy.username}:${proxy.password}`)).toString('base64');
  const line = await secured(await direct(proxy, signal), proxy, signal);
  const asking = request({
    method: 'CONNECT',
    path,
    headers: { host: path, ...(proxy.username && { 'proxy-authorization': `Basic ${login}` }) },
    createConnection: () => line,
  }).end();
  try {
    const [{ statusCode }] = (await once(asking, 'connect', { signal })) as [IncomingMessage];
    if (statusCode !== 200) throw new Error(`the proxy answered ${statusCode}`);
    return line;
  } catch (error) {
    asking.on('error', () => {});
    line.destroy();
    throw error;
  }
}

function proxyFor(url: URL): URL | null {
  // As in a browser, this machine is never behind a proxy.
  const proxy = LOOPBACK.test(url.hostname) ? '' : getProxyForUrl(url.href);
  return proxy === '' ? null : new URL(proxy);
}

async function dial(url: URL, signal: AbortSignal): Promise<Socket> {
  const proxy = proxyFor(url);
  const knewAll = authorities !== undefined;
  try {
    return await secured(await (proxy ? tunnel(proxy, url, signal) : direct(url, signal)), url, signal);
  } catch (error) {
    if (knewAll || !UNKNOWN_AUTHORITY.test((error as NodeJS.ErrnoException).code ?? '')) throw error;
    const { systemAuthorities } = await import('./authorities.ts');
    authorities ??= systemAuthorities(process.env);
    return dial(url, signal);
  }
}

/** Servers that didn't answer the last try in time. The next try gives up on them sooner. */
const silent = new Set<string>();

/** Resolves when the server is there and has proved who it is. Nothing has been said to it by then. */
export async function connectTo(url: URL): Promise<Socket> {
  const signal = AbortSignal.timeout(silent.has(url.origin) ? SHORT_PATIENCE_MS : PATIENCE_MS);
  try {
    const socket = await dial(url, signal);
    silent.delete(url.origin);
    return socket;
  } catch (error) {
    if (signal.aborted) silent.add(url.origin);
    throw error;
  }
}
