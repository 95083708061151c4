/** The name of a new backup: it contains the time in UTC, so that the newest is last by name. */
export const backupName = () => `didevurude-backup-${new Date().toISOString().slice(0, 19).replace(/[:T]/g, '-')}.zip`;
