// Shows a bottle of paper stars in the sidebar's footer, one star for each stored wish. The stored
// list is what counts: a submitted or removed wish goes through `keep`, which writes the changed
// list and draws the stars from it again. A press on a star opens its wish in the note, with
// buttons to send it to the chat or take it out. `fold` is fetched at once, so `stars` must be
// there before this runs.
OstrelMods.register('wishes', (host) => {
  const { fold } = host.require('stars').api;

  const corner = document.createElement('section');
  corner.className = 'wishes';
  corner.ariaLabel = '许愿瓶';
  corner.innerHTML = `
    <div class="wishes-bottle"><div class="wishes-stars"></div></div>
    <div class="wishes-note" role="status"></div>
    <form><input class="modal-input" aria-label="许个愿" placeholder="许个愿，按回车" maxlength="200"></form>`;
  const stars = corner.querySelector('.wishes-stars');
  const note = corner.querySelector('.wishes-note');
  const form = corner.querySelector('form');
  const field = corner.querySelector('input');

  // The wishes are read anew each time: the user's other devices have the same bottle.
  const wishes = () => host.storage.get('wishes', []);
  function keep(changed) {
    host.storage.set('wishes', changed);
    draw();
  }

  function button(className, content, onClick) {
    const element = document.createElement('button');
    Object.assign(element, { type: 'button', className, onclick: onClick });
    element.append(content);
    return element;
  }

  // The time of the wish also picks the paper, by its remainder of 360, so a star keeps its colour
  // however often it is drawn.
  function starOf(wish) {
    const star = button('wishes-star', fold(wish.madeAt), () => read(wish));
    star.ariaLabel = star.title = wish.text;
    return star;
  }

  // Empties the note too, so that no wish stays open after it has been taken out.
  function draw() {
    stars.replaceChildren(...wishes().map(starOf));
    note.replaceChildren();
  }

  function read(wish) {
    const text = document.createElement('p');
    // The wish is set as text: it may contain anything, also "<".
    text.textContent = `${new Date(wish.madeAt).toLocaleDateString('zh-CN')}：${wish.text}`;
    const tell = () => {
      const isSent = host.sendUserMessage(`我许过一个愿：${wish.text}`);
      text.textContent = isSent ? '已经发给她了。' : '先和她打个招呼，再说给她听。';
    };
    const takeOut = () => {
      // Wishes are told apart by `madeAt`, as the list is read anew and needn't hold the same
      // objects.
      keep(wishes().filter(({ madeAt }) => madeAt !== wish.madeAt));
      // A wish that was taken out by mistake is back with one key.
      field.value = wish.text;
      field.focus();
    };
    note.replaceChildren(
      text,
      button('btn btn-quiet btn-sm', '说给她听', tell),
      button('btn btn-quiet btn-sm', '取出来', takeOut),
    );
  }

  form.addEventListener('submit', (event) => {
    event.preventDefault();
    const text = field.value.trim();
    if (!text) return;
    // The new wish goes first, which is why the first star is the one marked as new below.
    keep([{ text, madeAt: Date.now() }, ...wishes()]);
    form.reset();
    stars.firstElementChild.classList.add('is-new');
  });

  draw();
  host.slot('sidebar.footer', { render: (box) => box.append(corner) });
});
