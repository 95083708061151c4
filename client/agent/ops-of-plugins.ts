/** What plug-ins add to the persona's operations, skills and tags, or change there: it is there as long as they are on. */
import { findCaller } from '../plugins/host/callers.ts';
import { willRunAgain } from '../plugins/host/loading/scripts.ts';
import type { ModRun } from '../plugins/host/run.ts';
import { changesInUse, changingOperations, type Changes, OstrelOps } from './ops.ts';
import { OstrelTags } from './tags.ts';

const changesOfRuns = new WeakMap<ModRun, Changes>();

function changesOf(run: ModRun): Changes {
  const known = changesOfRuns.get(run);
  if (known) return known;
  const changes: Changes = new Map();
  changesOfRuns.set(run, changes);
  run.add({
    activate: () => void changesInUse.add(changes),
    deactivate() {
      changesInUse.delete(changes);
      for (const change of changes.values()) change.isEarlier = true;
    },
    handOver(next) {
      for (const [name, change] of changes)
        if (change.script && !willRunAgain(change.script)) changesOf(next).set(name, change);
    },
  });
  return changes;
}

/** The operations as a plug-in finds them. */
export const operationsFor = (run: ModRun): typeof OstrelOps => ({
  ...OstrelOps,
  ...changingOperations(changesOf(run), () => findCaller()?.script),
});

/** The tags as a plug-in finds them. */
export const tagsFor = (run: ModRun): typeof OstrelTags => ({
  ...OstrelTags,
  registerOperationHandler(test, carryOut) {
    const script = findCaller()?.script;
    const addTo = (owner: ModRun) => {
      let remove = () => {};
      return owner.add({
        activate: () => void (remove = OstrelTags.registerOperationHandler(test, carryOut)),
        deactivate: () => remove(),
        handOver: (next) => void (script && !willRunAgain(script) && addTo(next)),
      });
    };
    return addTo(run);
  },
});
