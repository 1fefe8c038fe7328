/** The processor's time of this process, in ms. The clock on the wall also counts what a busy machine does meanwhile. */
export function processorMs(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}
