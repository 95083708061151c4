import { nextTask } from './in-slices.ts';

/** A queue: each request is answered after those made before it. A failed one doesn't stop the queue. */
export function oneAtATime<Request, Answer>(answer: (request: Request) => Promise<Answer>) {
  let last: Promise<unknown> = Promise.resolve();
  return (request: Request): Promise<Answer> => {
    const answered = last.then(() => answer(request));
    // The event that brought an answer must not reach the next request's dialog.
    last = answered.then(nextTask, nextTask);
    return answered;
  };
}
