/**
 * Answers requests strictly one after another, in the order in which they were made. One that
 * fails holds up nobody.
 */
export function oneAtATime<Request, Answer>(answer: (request: Request) => Promise<Answer>) {
  let last: Promise<unknown> = Promise.resolve();
  return (request: Request): Promise<Answer> => {
    const answered = last.then(() => answer(request));
    last = answered.then(nextTask, nextTask);
    return answered;
  };
}

/** The event that brought an answer must not reach the next request. */
const nextTask = () => new Promise((resolve) => setTimeout(resolve));
