/** A company's proxy: it opens every secure connection, and signs for the server with an authority of its own. */
import { execFileSync } from 'node:child_process';
import { createHash, X509Certificate } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { join } from 'node:path';
import { pipeline } from 'node:stream';
import { createServer as createTlsServer } from 'node:tls';

/** Only the proxy knows this name. */
const HOST = 'box.test';

export async function startTlsProxy(folder: string, boxUrl: string) {
  const make = (name: string, more: string) => {
    const key = `-newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout ${name}.key`;
    const args = `req -x509 -days 2 -subj /CN=${name} ${key} -out ${name}.pem ${more}`;
    execFileSync('openssl', args.trim().split(' '), { cwd: folder, stdio: 'ignore' });
    return {
      key: readFileSync(join(folder, `${name}.key`)),
      cert: readFileSync(join(folder, `${name}.pem`)),
    };
  };
  make('authority', '');
  const server = make(HOST, `-CA authority.pem -CAkey authority.key -addext subjectAltName=DNS:${HOST}`);
  const opened = createTlsServer(server, plain =>
    pipeline(plain, connect(Number(new URL(boxUrl).port), '127.0.0.1'), plain, () => {}),
  );
  const proxy = createServer((_request, reply) => reply.writeHead(403).end());
  proxy.on('connect', ({ url }, line) => {
    line.on('error', () => {});
    if (url !== `${HOST}:443`) return line.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    line.write('HTTP/1.1 200 OK\r\n\r\n');
    opened.emit('connection', line);
  });
  await new Promise<void>(resolve => proxy.listen(0, '127.0.0.1', resolve));
  const publicKey = new X509Certificate(server.cert).publicKey.export({ type: 'spki', format: 'der' });
  return {
    url: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
    boxUrl: `https://${HOST}`,
    authorityFile: join(folder, 'authority.pem'),
    /** Stands for the authority in the browser's own store, which only a tool of its own can write. */
    browserTrust: `--ignore-certificate-errors-spki-list=${createHash('sha256').update(publicKey).digest('base64')}`,
    stop: () => void proxy.close(),
  };
}
