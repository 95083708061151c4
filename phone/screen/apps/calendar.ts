/*
 * Shows the events of the shared records as a list, with a form for a new one. `draft` decides
 * which of the two is seen: `show` sets or clears it and redraws, the inputs write into it, and
 * `save` turns it into a record. Unsaved input lives only in this closure.
 */
import { html } from 'lit-html';
import { screen, type App } from '../app.ts';
import { changed, clockTime, DAY, dayName, records } from '../records.ts';

export const calendar: App = {
  package: 'cn.example.calendar',
  label: '日历',
  start(redraw) {
    let draft: { title: string; time: string; day: number } | undefined;
    const show = (event?: typeof draft) => {
      draft = event;
      redraw();
    };
    const save = (event: Event) => {
      event.preventDefault();
      // Takes a full-width colon too. `9:05` gives 9 and 05; `0:30` passes the check below, as the
      // string `0` is truthy.
      const [, hours, minutes] = /^(\d{1,2})[:：](\d{2})$/.exec(draft?.time ?? '') ?? [];
      if (!draft?.title || !hours) return;
      records.events.push({
        title: draft.title,
        at: new Date(draft.day).setHours(Number(hours), Number(minutes), 0, 0),
      });
      // The list shows the events as they are stored, so their order is kept here.
      records.events.sort((a, b) => a.at - b.at);
      changed();
      show();
    };

    const list = () =>
      screen(
        '日历',
        records.events.map(
          ({ title, at }) => html`<p class="row"><b>${title}</b><small>${dayName(at)} ${clockTime(at)}</small></p>`,
        ),
        html`<button id="newEvent" @click=${() => show({ title: '', time: '09:00', day: Date.now() })}>新建</button>`,
      );
    const editor = (event: NonNullable<typeof draft>) => {
      // `event` is the draft itself, so `save` sees what was typed.
      const write = (part: 'title' | 'time') => (input: Event) => {
        event[part] = (input.target as HTMLInputElement).value;
        redraw();
      };
      // Computed anew at each drawing, so the milliseconds differ from those of `event.day`; the
      // buttons therefore compare day names.
      const days = Array.from({ length: 7 }, (_, ahead) => Date.now() + ahead * DAY);
      return screen(
        '新日程',
        html`
          <form class="editor" @submit=${save}>
            <input id="eventTitle" placeholder="要做什么" .value=${event.title} @input=${write('title')}>
            <input id="eventTime" placeholder="几点，如 09:00" .value=${event.time} @input=${write('time')}>
            <div class="choices">
              ${days.map(
                (day) => html`
                  <button
                    type="button"
                    aria-pressed=${dayName(day) === dayName(event.day)}
                    @click=${() => show({ ...event, day })}
                  >${dayName(day)}</button>
                `,
              )}
            </div>
            <button id="saveEvent">保存</button>
          </form>
        `,
      );
    };

    return {
      view: () => (draft ? editor(draft) : list()),
      back() {
        // Read first, since `show()` clears the draft.
        const hadOpen = draft !== undefined;
        show();
        return hadOpen;
      },
    };
  },
};
