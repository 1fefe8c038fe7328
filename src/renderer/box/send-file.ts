const LARGE_BYTES = 1_000_000;

export const isLargeFile = (body: unknown): body is File => body instanceof File && body.size > LARGE_BYTES;

/**
 * `fetch` for a large file. The browser shows the host every reply that needs its headers, and with it the
 * whole body that `fetch` has sent: seconds, and hundreds of megabytes. Sent this way, a file on disk stays there.
 * It is the host that refuses a redirect.
 */
export const sendFile = (url: string, { method = 'POST', headers }: RequestInit, file: File) =>
  new Promise<Response>((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open(method, url);
    for (const [name, value] of new Headers(headers)) request.setRequestHeader(name, value);
    request.onloadend = () => {
      const { status, responseText } = request;
      if (status >= 200 && status < 600) resolve(new Response(responseText || null, { status }));
      else reject(new TypeError('Failed to fetch'));
    };
    request.send(file);
  });
