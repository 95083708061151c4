/** GET returns the result of rescuing a damaged database until DELETE says that the user has seen it. */
export const RESCUE_ROUTE = '/api/rescue';

export interface Rescue {
  /** The folder that keeps the damaged file. */
  folder: string;
  /** The number of rows that could be read. */
  rows: number;
  /** Nothing was lost. */
  complete: boolean;
}

export interface RescueReply {
  ok: true;
  rescue: Rescue | null;
}
