/** The apps that are installed on the phone. */
import type { App } from './app.ts';
import { calendar } from './apps/calendar.ts';
import { drawing } from './apps/drawing.ts';
import { messages } from './apps/messages.ts';
import { notes } from './apps/notes.ts';
import { settings } from './apps/settings.ts';

export const APPS: App[] = [messages, notes, calendar, drawing, settings];

/** The companion, whose page is a frame beside the phone. */
export const COMPANION = { package: 'com.didevurude.mod', label: 'DidevuRude Mod' };
export const LAUNCHER = { package: 'cn.example.launcher', label: '桌面' };

export const installed = [COMPANION, ...APPS];
