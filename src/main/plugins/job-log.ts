/** A job's log on its way to the box: one batch a second, however much is said. */
const LOG_FLUSH_MS = 1_000;
/** When this much text waits or travels, those who write are held back. */
const LOG_ROOM = 4 * 1024 * 1024;

export class JobLog {
  private text = '';
  private travelling = 0;
  private heldBack: (() => void)[] = [];
  private readonly timer = setInterval(() => this.flush(), LOG_FLUSH_MS);

  /** `send` settles when the box has the batch, or will never have it. */
  constructor(private readonly send: (chunk: string) => Promise<unknown>) {}

  /** Returns a promise when the log is full: wait for it before you write more. */
  write(text: string): Promise<void> | undefined {
    this.text += text;
    if (this.hasRoom()) return undefined;
    return new Promise(resolve => this.heldBack.push(resolve));
  }

  line(text: string): void {
    this.write(text.endsWith('\n') ? text : `${text}\n`);
  }

  /** Sends what is left, without waiting for it. */
  end(): void {
    clearInterval(this.timer);
    this.flush();
  }

  private hasRoom(): boolean {
    return this.text.length + this.travelling < LOG_ROOM;
  }

  private flush(): void {
    if (this.text === '') return;
    const chunk = this.text;
    this.text = '';
    this.travelling += chunk.length;
    this.send(chunk)
      .catch(() => {})
      .finally(() => {
        this.travelling -= chunk.length;
        if (this.hasRoom()) for (const goOn of this.heldBack.splice(0)) goOn();
      });
  }
}
