/**
 * Sends large files for the page from a frame that shows something of the box. There the request needs nobody's
 * permission, so the browser doesn't stop it for the host, and with it all that it carries.
 */
import { ORIGIN } from './own-page.ts';

export function sendFilesForPage(): void {
  window.addEventListener('message', ({ source, origin, data, ports: [port] }) => {
    if (source !== window.top || origin !== ORIGIN || data !== 'brelo-send-file' || !port) return;
    port.onmessage = async ({ data: { url, method, headers, file } }) => {
      try {
        // A redirect would carry the file to another server.
        const reply = await fetch(url, { method, headers, body: file, redirect: 'error', cache: 'no-store' });
        port.postMessage({ status: reply.status, text: await reply.text() });
      } catch {
        port.postMessage(null);
      }
    };
    port.postMessage('ready');
  });
}
