/** Limits for calls to the phone's shell, some of which may never be answered. */
import { withTimeout } from '../../base/with-timeout.ts';

const PHONE_MS = 10_000;
const USER_MS = 10 * 60_000;

const within =
  (ms: number) =>
  <T>(answer: Promise<T>): Promise<T> =>
    withTimeout(answer, ms, '手机没有回应');

/** For what the phone answers itself. */
export const answered = within(PHONE_MS);

/** For questions and pages of the system, which may be answered only when the user is done there. */
export const answeredByUser = within(USER_MS);
