/** The page on which a service is added: shows the draft and hears what is done to it. */
import { isComposingKey } from '../../../ui/composing.ts';
import { showToast } from '../../../ui/dialogs.ts';
import { isNarrow } from '../../../ui/layout.ts';
import { redraw } from '../../../ui/redraw.ts';
import { settingsBack, settingsSections } from '../../frame/sections.ts';
import { tellFetchFailure } from '../fetch-failure.ts';
import type { ModelKind } from '../kinds.ts';
import { modelsPageMoved } from '../page.ts';
import {
  changeDraft,
  chooseKind,
  chooseService,
  closeModelAddPage,
  currentDraft,
  draftChanged,
  dropDraft,
  stepBack,
  type Draft,
  type DraftText,
} from './draft.ts';
import { createModelFromAdd, fetchModelAddModels, findGap } from './finish.ts';
import { modelAddInput, runModelAddDetect, settleAddress } from './protocol.ts';
import { renderModelAddPage, TEXT_FIELDS } from './steps.ts';

export { closeModelAddPage, openModelAddPage } from './draft.ts';

const TEXTS = Object.keys(TEXT_FIELDS) as DraftText[];

export function startModelWizard() {
  const body = document.getElementById('modelAddBody')!;
  const input = (text: DraftText) => body.querySelector<HTMLInputElement>(`[${TEXT_FIELDS[text]}]`);
  let shownStep = 0;

  function draw() {
    const draft = currentDraft();
    redraw(body, ...(draft ? renderModelAddPage(draft) : []));
    if (draft?.step === 3) fill(draft);
    const step = draft?.step ?? 0;
    if (step === shownStep) return;
    shownStep = step;
    document.getElementById('settingsContent')!.scrollTop = 0;
    if (step) takeFocus(step);
  }

  function fill(draft: Draft) {
    for (const text of TEXTS) {
      const control = input(text)!;
      // What is being typed is in the draft already, so nobody loses the caret.
      if (control.value !== draft[text]) control.value = draft[text];
    }
    body.querySelector<HTMLInputElement>('[data-ma-default]')!.checked = draft.setDefault;
  }

  /** The pressed button is gone. Whoever has a keyboard goes on with the first empty field; a phone's would cover the form. */
  function takeFocus(step: number) {
    const empty =
      step === 3 && !isNarrow() && TEXTS.map(input).find((control) => !control!.disabled && !control!.value);
    (empty || body.querySelector<HTMLElement>('[tabindex="-1"]'))?.focus({ preventScroll: true });
  }

  const textOf = (target: EventTarget | null) => TEXTS.find((text) => input(text) === target);

  body.addEventListener('input', (event) => {
    const text = textOf(event.target);
    const { value } = event.target as HTMLInputElement;
    const { data, isComposing } = event as InputEvent;
    if (text) modelAddInput(text, value, !isComposing && Boolean(data?.includes('://')));
  });
  body.addEventListener('change', ({ target }) => {
    if ((target as Element).matches('[data-ma-default]'))
      changeDraft({ setDefault: (target as HTMLInputElement).checked });
  });
  body.addEventListener('focusout', ({ target }) => {
    const draft = currentDraft();
    // Whoever looks something up in another window comes back to the same field.
    if (draft?.step === 3 && textOf(target) === 'url' && document.activeElement !== target) settleAddress(draft);
  });
  body.addEventListener('click', ({ target }) => {
    const pressed = (target as Element).closest('button');
    const draft = currentDraft();
    if (!pressed || !draft) return;
    const { maKind, maPreset, maCustom, maBack, maSubmit, maFetch, maModel } = pressed.dataset;
    if (maKind) chooseKind(maKind as ModelKind);
    if (maPreset || maCustom !== undefined) {
      chooseService(maPreset);
      void runModelAddDetect(draft);
    }
    if (maBack !== undefined) stepBack();
    if (maModel) changeDraft({ model: maModel });
    if (maFetch !== undefined) void fetchModels(draft);
    if (maSubmit !== undefined) void submit(draft);
  });

  async function submit(draft: Draft) {
    settleAddress(draft);
    const gap = findGap(draft);
    if (gap) {
      showToast(gap.text, { kind: 'warn' });
      input(gap.field)?.focus();
    } else if (await createModelFromAdd(draft)) {
      showToast(`已添加「${draft.name.trim()}」`, { kind: 'ok' });
    }
  }

  async function fetchModels(draft: Draft) {
    settleAddress(draft);
    try {
      const count = await fetchModelAddModels(draft);
      if (count > 0) showToast(`已获取 ${count} 个模型`, { kind: 'ok' });
    } catch (error) {
      tellFetchFailure(error, () => input('key')?.focus());
    }
  }

  // Escape closes the settings, and with them what was typed here. In the form it goes one step back.
  body.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || isComposingKey(event)) return;
    event.stopPropagation();
    stepBack();
  });
  modelsPageMoved.add(draw);
  draftChanged.add(draw);
  document.getElementById('modelAddBackBtn')!.addEventListener('click', closeModelAddPage);
  settingsBack.add(() => {
    const isOpen = currentDraft() !== null;
    if (isOpen) closeModelAddPage();
    return isOpen;
  });
  settingsSections.closing.add(dropDraft);
  document.addEventListener('ostrel:settings-tab', dropDraft);
}
