/** Where the user chooses the recording, in the details of a provider. */

export function startCloneSampleControls() {}
