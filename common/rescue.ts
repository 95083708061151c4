/** GET says what the person has yet to be told of a damaged database; DELETE says that they have been told. */
export const RESCUE_ROUTE = '/api/rescue';

export interface Rescue {
  /** Where the damaged file lies. */
  folder: string;
  /** How many came over. */
  rows: number;
  /** Whether that is all. */
  complete: boolean;
}

export interface RescueReply {
  ok: true;
  rescue: Rescue | null;
}
