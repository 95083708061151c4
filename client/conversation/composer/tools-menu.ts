/** The menu behind the plus button of each composer: a picture for the message, and actions on the conversation. */
import { controls } from '../../ui/controls.ts';
import { elements } from '../../ui/elements.ts';
import { closePopup, togglePopup } from '../../ui/popup.ts';
import { openConversationPromptEditor } from '../own-settings/editor.ts';
import { openComposerImagePicker } from './picture-input.ts';

/**
 * Read once, when the module loads, so the markup must hold these elements by then. Both sets use
 * the same keys, which lets one loop wire them.
 */
const home = {
  button: elements.initialComposerMoreBtn!,
  menu: elements.initialComposerMoreMenu!,
  memory: elements.initialComposerMemoryBtn!,
  prompt: elements.initialComposerPromptBtn!,
  picture: elements.initialComposerImageBtn!,
};
const conversation = {
  button: elements.composerMoreBtn!,
  menu: elements.composerMoreMenu!,
  memory: elements.composerMemoryBtn!,
  prompt: elements.composerPromptBtn!,
  picture: elements.composerImageBtn!,
};

/**
 * Call it once: the listeners are new closures each time, so after a second call one click would
 * toggle the menu twice.
 */
export function startToolsMenu() {
  for (const { button, menu, memory, prompt, picture } of [home, conversation]) {
    button.addEventListener('click', () => togglePopup(menu, button, { align: 'left', gap: 16 }));
    // The control is looked up at the click, not while the listeners are added.
    memory.addEventListener('click', () => controls.summariseMemory.press());
    prompt.addEventListener('click', openConversationPromptEditor);
    picture.addEventListener('click', () => {
      closeComposerToolsMenu();
      openComposerImagePicker();
    });
  }
}

/**
 * Goes through both menus, so a caller needn't know which composer was used.
 */
export function closeComposerToolsMenu() {
  for (const { menu } of [home, conversation]) closePopup(menu);
}
