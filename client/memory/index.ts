/*
 * Connects the memory to the rest of the page: it starts reading it, hands the chat its functions
 * through `memory.provide`, and starts the memory page and the summary buttons. Nothing here
 * blocks the start; only the prefetch before a message waits for the reading.
 */
import { pause } from '../base/pause.ts';
import { startAll } from '../base/start.ts';
import { memory } from '../chat/services.ts';
import { memoryChange, serverReached } from '../platform/store/index.ts';
import { forgetConversations, recoverStagedMemoryCore, refreshMemoryCore } from './core.ts';
import { prefetchMemoryItemSearch } from './item-search.ts';
import { startMemoryPage } from './page/index.ts';
import { startSummaryButtons } from './page/manual-summary.ts';
import { otherPersonas } from './personas.ts';
import { rememberedUserName } from './prompt/about-user.ts';
import { formatMemoryForPrompt } from './prompt/index.ts';
import { getRelatedMemories } from './prompt/related-diary.ts';
import { formatRoleplayMemoryForPrompt } from './prompt/roleplay.ts';
import { probeMemoryAgain } from './requests.ts';
import { requestMemorySummary } from './summary/index.ts';
import { prefetchMemoryVectorRecall } from './vectors/recall.ts';
import { readIndexAhead } from './vectors/update.ts';

/** How long the first message waits until the memory has been read. */
const READ_MS = 5000;

export const startMemory = () =>
  startAll([
    ['读取记忆', readMemory],
    ['整理记忆', startSummaryButtons],
    ['记忆页', startMemoryPage],
  ]);

function readMemory() {
  const reading = recoverStagedMemoryCore();
  // Whichever ends first: after 5000 ms a message goes on with what the page has, while the
  // reading continues. Once settled, this delays no later message.
  const isRead = Promise.race([reading, pause(READ_MS)]);
  memory.provide({
    async prefetchMemoryVectorRecall(query) {
      await isRead;
      await Promise.all([prefetchMemoryItemSearch(query), prefetchMemoryVectorRecall(query)]);
    },
    formatRoleplayMemoryForPrompt,
    formatMemoryForPrompt,
    getRelatedMemories,
    rememberedUserName,
    otherPersonas,
    requestMemorySummary,
    forgetConversations,
  });
  // Waits for the reading itself, not for the race, which may end before the server's copy is
  // merged. It never rejects, so that `then` is enough.
  void reading.then(readIndexAhead);
  serverReached.add((isThere) => isThere && probeMemoryAgain());
  memoryChange.add(refreshMemoryCore);
}
