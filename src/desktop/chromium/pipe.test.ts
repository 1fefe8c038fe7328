/*
 * Drives `DevTools` over two in-memory streams, with replies written by hand as JSON that ends in
 * a zero byte. Nothing reads the commands, so the ids in the replies rest on the order of the
 * `send` calls.
 */
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { DevTools } from './pipe.ts';

function connect() {
  const [commands, replies] = [new PassThrough(), new PassThrough()];
  const devTools = new DevTools(commands, replies);
  const say = (message: object) => `${JSON.stringify(message)}\0`;
  return { devTools, commands, replies, say };
}

test('puts messages together however the pipe cuts them, and fails what an ended browser leaves open', async () => {
  const { devTools, replies, say } = connect();
  // Ids count up from 1, so this is 1, `refused` is 2, and `left` is 3, which gets no answer.
  const version = devTools.browser.send('Browser.getVersion');
  const refused = devTools.browser.send('Target.closeTarget', { targetId: 'ä' });
  const left = devTools.browser.send('Browser.close');
  const text = Buffer.from(
    say({ id: 2, error: { message: 'No target “ä”' } }) + say({ id: 1, result: { product: 'é' } }),
  );
  // Single bytes split even “ä”, which takes two in UTF-8.
  for (const byte of text) replies.write(Buffer.of(byte));
  expect(await version).toEqual({ product: 'é' });
  await expect(refused).rejects.toThrow('No target “ä”');
  replies.destroy();
  await expect(left).rejects.toThrow('ended');
});

test('drops the body that a large upload’s reply brings along, and nothing else', async () => {
  const { devTools, replies, say } = connect();
  const heard: unknown[] = [];
  devTools.session('page').on('Fetch.requestPaused', paused => heard.push(paused));
  // 44 characters 50,000 times make 2.2 million, above the 1,048,576 bytes where cutting starts.
  // Its key names arrive with escaped quotes, so the search passes over them.
  const postData = '{"hasPostData":true,"initialPriority":"Low"}'.repeat(50_000);
  const request = { url: 'https://box/api/upload', postData, hasPostData: true, initialPriority: 'High' };
  const method = 'Fetch.requestPaused';
  replies.write(say({ method, params: { request }, sessionId: 'page' }));
  replies.write(say({ method, params: { request, responseStatusCode: 200 }, sessionId: 'page' }));
  await expect.poll(() => heard).toHaveLength(2);
  expect(heard).toEqual([
    { request },
    { request: { url: 'https://box/api/upload', initialPriority: 'High' }, responseStatusCode: 200 },
  ]);
});
