/** Leads the user from this page to another address. */
import { port } from '../base/port.ts';

/** The page is about to be left. Some browsers tell this by themselves, but too late. */
export const addressOpening = port<[]>('[UI] 离开页面前的准备出错:');

export function openAddress(address: string) {
  addressOpening.call();
  location.assign(address);
}
