/** Whom this machine trusts to vouch for a server. Node by itself knows only the list that it was built with. */
import { readFileSync } from 'node:fs';
import tls, { type SecureContext } from 'node:tls';

/** Where the Linux families and macOS keep theirs. */
const BUNDLES = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
  '/etc/ssl/cert.pem',
];

function certificatesIn(path: string | undefined): string[] {
  try {
    return (
      readFileSync(path ?? '', 'utf8').match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ??
      []
    );
  } catch {
    return [];
  }
}

export function systemAuthorities(env: NodeJS.ProcessEnv): SecureContext {
  const files = [env.SSL_CERT_FILE, env.NODE_EXTRA_CA_CERTS, ...BUNDLES];
  // Newer versions of Node can ask the stores of macOS and Windows.
  const stored =
    (tls as { getCACertificates?(kind: 'system'): string[] }).getCACertificates?.('system') ?? [];
  return tls.createSecureContext({
    ca: [...new Set([...tls.rootCertificates, ...stored, ...files.flatMap(certificatesIn)])],
  });
}
