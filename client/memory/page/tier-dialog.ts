/** The dialog that shares out the model's context among the tiers. */
export function openMemoryTierSettings() {}

export function closeMemoryTierSettings() {}
