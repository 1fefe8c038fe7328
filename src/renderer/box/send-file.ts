const LARGE_BYTES = 1_000_000;

export const isLargeFile = (body: unknown): body is File => body instanceof File && body.size > LARGE_BYTES;

/**
 * `fetch` for a large file. The browser shows the host every reply that needs its headers, and with it the
 * whole body that `fetch` has sent: seconds, and hundreds of megabytes. Sent this way, a file on disk stays there.
 * The host refuses a redirect. It sees no reply of a box that lets other origins in: there the browser follows it,
 * and what comes back is not the box's answer.
 */
export const sendFile = (url: string, { method = 'POST', headers }: RequestInit, file: File) =>
  new Promise<Response>((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open(method, url);
    for (const [name, value] of new Headers(headers)) request.setRequestHeader(name, value);
    request.onloadend = () => {
      const { status, responseText, responseURL } = request;
      const isFromBox = responseURL === new URL(url).href;
      if (isFromBox && status >= 200 && status < 600) resolve(new Response(responseText || null, { status }));
      else reject(new TypeError('Failed to fetch'));
    };
    request.send(file);
  });
