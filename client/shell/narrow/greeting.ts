/** The header of the home view on narrow pages: the user's face, which leads to their profile, and a greeting. */
import { countsText } from '../../conversation/list/sections.ts';
import { openProfilePanel } from '../../conversation/profile.ts';
import { changes } from '../../state/changes.ts';
import { userDisplayName, userProfileInitial } from '../../state/profile.ts';

/** The hours at which each greeting ends. */
const GREETINGS = [
  [5, '夜深了'],
  [11, '早上好'],
  [13, '中午好'],
  [18, '下午好'],
  [24, '晚上好'],
] as const;

const avatar = document.getElementById('mobileHomeAvatar')!;
const [hello, counts] = document.getElementById('mobileHomeGreeting')!.children;

export function startHomeGreeting() {
  avatar.addEventListener('click', openProfilePanel);
  for (const change of [changes.view, changes.conversations, changes.profile]) change.add(syncHomeGreeting);
  syncHomeGreeting();
}

function syncHomeGreeting() {
  const hour = new Date().getHours();
  const greeting = GREETINGS.find(([end]) => hour < end)![1];
  hello!.textContent = `${greeting}，${userDisplayName()}`;
  counts!.textContent = countsText();
  avatar.textContent = userProfileInitial();
}
