/**
 * Sends large files for the page from a frame that shows something of the box. There the request needs nobody's
 * permission, so the browser doesn't stop it for the host, and with it all that it carries.
 */
import { ORIGIN } from './own-page.ts';

/** A redirect would carry the file there. */
function keepToThisServer(): void {
  const policy = document.createElement('meta');
  policy.httpEquiv = 'Content-Security-Policy';
  policy.content = "connect-src 'self'";
  document.head.append(policy);
}

export function sendFilesForPage(): void {
  window.addEventListener('message', ({ source, origin, data, ports: [port] }) => {
    if (source !== window.top || origin !== ORIGIN || data !== 'brelo-send-file' || !port) return;
    port.onmessage = ({ data: { url, method, headers, file } }) => {
      // Unlike `fetch` it tells how far it is.
      const request = new XMLHttpRequest();
      request.open(method, url);
      for (const [name, value] of headers) request.setRequestHeader(name, value);
      request.upload.onprogress = () => port.postMessage('sending');
      request.onloadend = () => {
        const { status, responseText: text, responseURL } = request;
        port.postMessage(responseURL === new URL(url).href ? { status, text } : null);
      };
      // A picked file would go by its path, which this frame's process may not read.
      request.send(new Blob([file]));
    };
    keepToThisServer();
    port.postMessage('ready');
  });
}
