/*
 * Shows the talks with the contacts, or one of them with a field for a new message. `contact`
 * decides which: `show` sets it from a row and `back` clears it. Messages are read from and added
 * to the shared records, while the unsent text stays in `draft`.
 */
import { html } from 'lit-html';
import { screen, type App } from '../app.ts';
import { changed, clockTime, records } from '../records.ts';

export const messages: App = {
  package: 'cn.example.messages',
  label: '短信',
  start(redraw) {
    let contact: string | undefined;
    let draft = '';
    const show = (name?: string) => {
      contact = name;
      // Text typed for one contact must not turn up in the talk with another.
      draft = '';
      redraw();
    };
    const send = (event: Event) => {
      event.preventDefault();
      if (!contact || !draft.trim()) return;
      records.messages.push({ contact, isMine: true, text: draft.trim(), at: Date.now() });
      // Emptied before `changed()`, so that a redraw from it shows an empty field.
      draft = '';
      changed();
    };

    /** The talk with the newest message comes first. */
    const list = () => {
      // `findLast` takes the message added last as the newest; it doesn't compare times.
      const talks = records.contacts.map(({ name }) => ({
        name,
        last: records.messages.findLast((message) => message.contact === name),
      }));
      // Contacts without messages count as 0 and come last, in the order of the contacts.
      talks.sort((a, b) => (b.last?.at ?? 0) - (a.last?.at ?? 0));
      return screen(
        '短信',
        talks.map(
          ({ name, last }) => html`
            <button class="row" @click=${() => show(name)}><b>${name}</b><small>${last?.text ?? '还没有短信'}</small></button>
          `,
        ),
      );
    };
    const conversation = (name: string) =>
      screen(
        name,
        html`
          <div class="messages">
            ${records.messages
              .filter((message) => message.contact === name)
              .map(
                ({ text, at, isMine }) =>
                  html`<p class=${isMine ? 'mine' : ''}>${text}<small>${clockTime(at)}</small></p>`,
              )}
          </div>
          <form @submit=${send}>
            <input
              id="message"
              placeholder="短信内容"
              autocomplete="off"
              .value=${draft}
              @input=${(event: Event) => {
                draft = (event.target as HTMLInputElement).value;
                redraw();
              }}
            >
            <button id="send">发送</button>
          </form>
        `,
      );

    return {
      view: () => (contact ? conversation(contact) : list()),
      back() {
        // Read before `show()` clears it; false means that the list was already open.
        const hadOpen = contact !== undefined;
        show();
        return hadOpen;
      },
    };
  },
};
