/** Chooses plans by what is due next, and by the user's words. */
import { type PlanEntry, planText } from '../../../common/memory.ts';
import type { RecallQuery } from '../../chat/services.ts';
import { timeAskedIn } from '../day-hint.ts';
import { daysFromToday } from '../from-today.ts';
import { planDue, planIsOver } from '../plan-dates.ts';
import { selectRoleplayMemoryItems } from './relevance.ts';

/** Plans that stay in the prompt whatever the user talks about. */
const SOONEST = 2;

/** The plans that aren't over, the one due next first, and of the others the newest. */
export const comingPlans = (plans: readonly PlanEntry[]): PlanEntry[] =>
  plans
    .filter((plan) => !planIsOver(plan))
    .toReversed()
    .map((plan) => ({ plan, due: planDue(plan) }))
    .sort((one, other) => one.due - other.due)
    .map(({ plan }) => plan);

/** Of the coming plans, those of the days that the user names, then the next ones, then those that fit their words. */
export function choosePlans(
  plans: readonly PlanEntry[],
  { text }: RecallQuery,
  limit: number,
  vectorScores: ReadonlyMap<string, number> | null,
): PlanEntry[] {
  const [time, near] = [timeAskedIn(text), daysFromToday(text)];
  const isNear = (due: number) => near && near.first.getTime() <= due && due <= near.last.getTime();
  const isNamed = (plan: PlanEntry) => isNear(planDue(plan)) || time?.includes(plan.date);
  // Of equally fitting ones, the last of the list is taken first.
  const fitting = selectRoleplayMemoryItems(plans.toReversed(), text, limit, planText, vectorScores);
  return [...new Set([...plans.filter(isNamed), ...plans.slice(0, SOONEST), ...fitting])].slice(0, limit);
}
