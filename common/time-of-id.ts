/** No id of this program is older. In ids of others, such as msg_3f2a9c1d_0, the digits mostly give an earlier time. */
const FIRST = Date.UTC(2020);

/** The time at which an id was made, in milliseconds; 0 for ids without one. */
export function timeOfId(id: string): number {
  const [, digits = ''] = /^[a-z]+_([a-z\d]{8})_/.exec(id) ?? [];
  const time = Number.parseInt(digits, 36);
  return time >= FIRST ? time : 0;
}
