/** The browser reads no folder, and no file that was changed since it was picked. An upload then fails like a broken line. */
export async function mustBeReadable(bytes: unknown): Promise<void> {
  if (!(bytes instanceof File)) return;
  await bytes
    .slice(0, 1)
    .arrayBuffer()
    .catch(() => {
      throw new Error(`${bytes.name} can't be read: it is a folder, or has changed since you chose it.`);
    });
}
