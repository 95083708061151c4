/*
 * Fills the places of the agent, the memory and the plug-ins with inert objects, so that chat code
 * under test can call them; the first two are registered through `provide`, while `NO_PLUGINS` is
 * handed over by the test itself.
 */
import { agent, type AgentService, memory, type MemoryService, type PluginHost } from '../client/chat/services.ts';

/** An agent and a memory that are there and do nothing, but for what a test says of them. */
export function provideAgent(owner: Partial<AgentService> = {}): AgentService {
  // `owner` is spread last, so a test's methods replace these defaults. The finished object is
  // returned too, for tests that call or watch it directly.
  const whole: AgentService = {
    promptTexts: () => [],
    agentToolOptions: () => null,
    hasOperation: () => false,
    resetAgentContinueBudget() {},
    maybeAutoExpression: () => false,
    isWorking: () => false,
    carryOut() {},
    learnAboutDevice: async () => {},
    ...owner,
  };
  agent.provide(whole);
  return whole;
}

export function provideMemory(owner: Partial<MemoryService> = {}): MemoryService {
  const whole: MemoryService = {
    prefetchMemoryVectorRecall: async () => {},
    formatRoleplayMemoryForPrompt: () => '',
    formatMemoryForPrompt: () => '',
    getRelatedMemories: () => [],
    rememberedUserName: () => '',
    otherPersonas: () => [],
    requestMemorySummary: async () => ({ ok: true }),
    forgetConversations: async () => {},
    ...owner,
  };
  memory.provide(whole);
  return whole;
}

export const NO_PLUGINS: PluginHost = {
  service: () => null,
  hasListeners: () => false,
  emit() {},
  promptHints: () => [],
};
