/** The controls with which the user chooses the recording, in the details of a provider. */
import { settingsSections } from '../../settings/frame/sections.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { byId } from '../../ui/elements.ts';
import { onFileChosen } from '../../ui/file-input.ts';
import {
  builtinSampleFailed,
  chooseCloneSample,
  clearMimoTtsCloneSample,
  loadBuiltinMimoCloneSample,
  repairMimoTtsCloneSamplePrefix,
  type Refusal,
} from './sample.ts';

export function startCloneSampleControls() {
  const input = byId('settingMimoTtsCloneSample') as HTMLInputElement;
  const status = byId('mimoTtsCloneSampleStatus');
  /** Why the last attempt failed. The text stays until the next attempt, or until the sample changes. */
  let failure = '';
  // The sample at the last drawing. `draw` runs after every change of the settings, and only a
  // different sample may wipe the failure.
  let shownSample = '';

  function draw() {
    const { mimoTtsCloneSample: sample, mimoTtsCloneSampleName: name } = state.settings;
    if (sample !== shownSample) failure = '';
    shownSample = sample;
    // A sample of blanks counts as none; a blank name is shown as unnamed.
    const chosen = sample.trim() ? `已选择：${name.trim() || '(未命名)'}` : '';
    status.textContent = failure || chosen || '未选择样本';
    status.classList.toggle('text-danger', failure !== '');
    status.classList.toggle('text-ok', !failure && chosen !== '');
  }

  function show(reason: string) {
    failure = reason;
    draw();
  }

  // On success nothing is drawn here, since the status line follows `changes.settings`.
  async function choose(file: File) {
    show('');
    const refusal = await chooseCloneSample(file);
    if (!refusal) return;
    const { line, title, text } = REFUSALS[refusal];
    // A file of 7,864,320 bytes puts 7.5 in place of `{size}`; lines without the placeholder stay
    // as they are. The line is set before the dialog opens, and remains after it closes.
    show(line.replace('{size}', (file.size / 2 ** 20).toFixed(1)));
    await showCustomAlert(text, title);
  }

  onFileChosen(input, (file) => void choose(file));
  byId('mimoTtsCloneSamplePick').addEventListener('click', () => input.click());
  byId('mimoTtsCloneSampleBuiltin').addEventListener('click', () => {
    show('');
    void loadBuiltinMimoCloneSample();
  });
  byId('mimoTtsCloneSampleClear').addEventListener('click', () => {
    show('');
    clearMimoTtsCloneSample();
  });
  // The built-in sample can also be loaded without a click here, so its failure arrives as an
  // event and not as a result.
  builtinSampleFailed.add(() => show('内置样本加载失败，请手动选择参考音频。'));
  changes.settings.add(draw);
  // Filling the settings drops an old failure, and starts the conversion of a stored sample that
  // is in another format.
  settingsSections.fill.add(() => {
    show('');
    void repairMimoTtsCloneSamplePrefix();
  });
  draw();
}

/**
 * `line` goes to the status, `title` and `text` to the dialog. The type demands an entry for each
 * `Refusal`.
 */
const REFUSALS: Readonly<Record<Refusal, { line: string; title: string; text: string }>> = {
  tooLarge: {
    line: '文件过大（{size} MB），上限 5 MB，请换更短的参考音频。',
    title: '样本过大',
    text: '参考音频样本上限为 5 MB（官方示例只需数秒）。请换一个更短的样本文件。',
  },
  tooLong: {
    line: '样本转码后过大，请换更短的参考音频（建议数秒）。',
    title: '样本过大',
    text: '转码后的样本过大。请换一段更短的参考音频（官方示例只需数秒）。',
  },
  unreadable: {
    line: '无法读取这个音频，请换 wav / mp3 文件。',
    title: '样本无法读取',
    text: '无法解码这个参考音频（文件可能损坏或编码不受支持）。请换一个 wav 或 mp3 文件。',
  },
};
