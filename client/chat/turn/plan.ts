/**
 * What follows a failed attempt. Without fallback models the same model is asked once more, and only
 * where that may help; with them, each is asked once, in the user's order.
 */
import { toClientApiError } from '../../base/errors/coerce.ts';
import { cutText } from '../../base/text.ts';

const RETRYABLE_CHAT_CODES: readonly string[] = [
  'REQUEST_TIMEOUT',
  'NETWORK_ERROR',
  'RATE_LIMITED',
  'UPSTREAM_RATE_LIMITED',
  'UPSTREAM_UNAVAILABLE',
];

interface NextAttempt {
  /** What is done now, for the log. */
  step: string;
  /** What the user reads meanwhile. */
  notice: string;
  waitMs: number;
}

/** `failures`: how many attempts have failed, this one included. Null when it was the last. */
export function planNextAttempt(failure: unknown, failures: number, fallbackModels: number): NextAttempt | null {
  const { code } = toClientApiError(failure);
  const retries = fallbackModels || (RETRYABLE_CHAT_CODES.includes(code) ? 1 : 0);
  if (failures > retries) return null;

  const step = fallbackModels ? `切换回退模型（第 ${failures} / ${fallbackModels} 个）` : '自动重试';
  const reason = failures === 1 ? `默认模型失败（${shortened(describeFailure(failure))}），` : '上一套配置失败，';
  return { step, notice: `${reason}正在${step}…`, waitMs: code === 'RATE_LIMITED' ? 2000 : 1000 };
}

/** What the turn's failure says once all attempts have failed. */
export function finalMessage(failure: Error, failures: number, fallbackModels: number): string {
  if (fallbackModels) return `${describeFailure(failure)}（默认与回退模型共 ${failures} 套配置都失败）`;
  return failures > 1 ? `${describeFailure(failure)}（已自动重试 1 次，仍失败）` : failure.message;
}

/** So that what happens next stays in sight. */
const shortened = (reason: string) => (reason.length > 60 ? `${cutText(reason, 60)}…` : reason);

function describeFailure(failure: unknown): string {
  const { message, code } = toClientApiError(failure);
  return message || code;
}
