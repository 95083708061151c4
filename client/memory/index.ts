import { startAll } from '../base/start.ts';
import { memory } from '../chat/services.ts';
import { memoryChange, serverReached } from '../platform/store/index.ts';
import { forgetConversations, recoverStagedMemoryCore, refreshMemoryCore } from './core.ts';
import { prefetchMemoryItemSearch } from './item-search.ts';
import { startMemoryPage } from './page/index.ts';
import { startSummaryButtons } from './page/manual-summary.ts';
import { formatMemoryForPrompt, formatRoleplayMemoryForPrompt } from './prompt/index.ts';
import { getRelatedMemories } from './prompt/related-diary.ts';
import { probeMemoryAgain } from './requests.ts';
import { requestMemorySummary } from './summary/index.ts';
import { prefetchMemoryVectorRecall } from './vectors/recall.ts';
import { readIndexAhead } from './vectors/update.ts';

export const startMemory = () =>
  startAll([
    ['读取记忆', readMemory],
    ['整理记忆', startSummaryButtons],
    ['记忆页', startMemoryPage],
  ]);

function readMemory() {
  memory.provide({
    prefetchMemoryVectorRecall: (query) =>
      Promise.all([prefetchMemoryItemSearch(query), prefetchMemoryVectorRecall(query)]),
    formatRoleplayMemoryForPrompt,
    formatMemoryForPrompt,
    getRelatedMemories,
    requestMemorySummary,
    forgetConversations,
  });
  void recoverStagedMemoryCore().then(readIndexAhead);
  serverReached.add((isThere) => isThere && probeMemoryAgain());
  memoryChange.add(refreshMemoryCore);
}
