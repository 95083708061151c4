/**
 * What the parts of the stand-in know of each other. The page `/phone/` is the phone that one sees; the app runs in a frame of
 * it, which it opens once `window.phone` is there. The app's page can also be opened alone, without a phone.
 */
import type { OstrelDevicePlugin } from '../client/platform/phone/device.ts';

/** The phone around the app, `window.phone` of the page `/phone/`. */
interface SimulatedPhone {
  device: OstrelDevicePlugin;
  /** Asks the user as the phone's system does. Resolves to one of the answers, or to null if they close the dialog. */
  ask(question: Question): Promise<string | null>;
}

export interface Question {
  title: string;
  text: string;
  answers: string[];
}

/** What the phone tells its web view, `window.shell` of the app's page. */
interface AppWindow {
  /** Whether the app is what the user sees. `document.hidden` and its event follow. */
  setVisible(isVisible: boolean): void;
}

/**
 * What goes wrong, until the stand-in ends. Controls and tests read it with `callShell('Simulation', 'getFaults')`, and change
 * it with `setFaults`, which replaces the members that it gets.
 *
 * `callShell('Simulation', 'killServer')` ends the server at once, `callShell('Simulation', 'loseSecrets')` makes the keys
 * that are stored now unreadable. Whoever ends the app closes its page and kills the server.
 */
export interface Faults {
  /** How many milliseconds after its start the server comes. Null: never. */
  serverDelay: number | null;
  /** How many milliseconds after its page a plug-in comes, from the page's next load on. Null: never. */
  pluginDelays: Record<string, number | null>;
  /** What calls do instead of their work, by names such as "OstrelFiles.rename" and "OstrelDevice.exec". */
  calls: Record<string, 'fails' | 'hangs'>;
}

declare global {
  interface Window {
    phone?: SimulatedPhone;
    shell?: AppWindow;
  }
}
