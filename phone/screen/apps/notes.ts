/*
 * Keeps notes in the shared records and shows either their list or an editor for one of them.
 * `open` decides which: pressing a row or adding a note sets it, going back or deleting clears it.
 * Each input event writes straight into the open note, so there is no step for saving.
 */
import { html } from 'lit-html';
import { screen, type App } from '../app.ts';
import { changed, records, type Note } from '../records.ts';

export const notes: App = {
  package: 'cn.example.notes',
  label: '备忘录',
  start(redraw) {
    let open: Note | undefined;
    const show = (note?: Note) => {
      open = note;
      redraw();
    };
    // Reads `open` when the event comes, not when the editor is drawn.
    const write = (part: keyof Note) => (event: Event) => {
      if (open) open[part] = (event.target as HTMLInputElement).value;
      changed();
    };
    const add = () => {
      const note = { title: '', text: '' };
      records.notes.unshift(note);
      changed();
      show(note);
    };
    const remove = () => {
      // Compares by identity, so another note with the same title and text stays.
      records.notes = records.notes.filter((note) => note !== open);
      changed();
      show();
    };

    const list = () =>
      screen(
        '备忘录',
        records.notes.map(
          (note) => html`
            <button class="row" @click=${() => show(note)}>
              <b>${note.title || '没有标题'}</b><small>${note.text}</small>
            </button>
          `,
        ),
        html`<button id="newNote" @click=${add}>新建</button>`,
      );
    const editor = (note: Note) =>
      screen(
        '编辑',
        html`
          <input id="noteTitle" placeholder="标题" .value=${note.title} @input=${write('title')}>
          <textarea id="noteText" placeholder="写点什么" .value=${note.text} @input=${write('text')}></textarea>
        `,
        html`<button id="deleteNote" @click=${remove}>删除</button>`,
      );

    return {
      view: () => (open ? editor(open) : list()),
      back() {
        // Read before `show()` clears it. False makes the display leave the app.
        const hadOpen = open !== undefined;
        show();
        return hadOpen;
      },
    };
  },
};
