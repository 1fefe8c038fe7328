/** Gives a way to run jobs one after the other, each whatever became of the one before. */
export function inTurn(): <T>(job: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  return job => {
    const result = last.then(job);
    last = result.catch(() => {});
    return result;
  };
}
