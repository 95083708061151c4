// Offers dice rolls in the header, the composer, the chat messages and the settings through the
// host's slots. Its buttons share one roll, which asks the dice plug-in for points with the stored
// number of sides; the event sent by that plug-in then updates the line in the sidebar. The dice
// plug-in has to be there first, because its api is read while this one starts.
OstrelMods.register('tabletop', (host) => {
  const dice = host.require('dice').api;
  // Read anew for each roll, so a changed setting counts from the next roll on.
  const sides = () => host.storage.get('sides', 6);
  const roll = () => dice.roll(sides());

  function button(text, className, onClick) {
    const element = document.createElement('button');
    Object.assign(element, { type: 'button', className, textContent: text });
    element.addEventListener('click', onClick);
    return element;
  }

  const last = document.createElement('p');
  last.className = 'tabletop-last';
  last.textContent = '还没有掷过骰子';
  // Follows the event and not the result of roll, so a throw that another plug-in makes through
  // the dice api shows here too.
  host.on('dice-rolled', ({ sides, points }) => {
    last.textContent = `上次：${sides} 面骰，${points} 点`;
  });

  host.slot('header.actions', { id: 'roll', label: '掷骰', title: '掷一次骰子', onClick: roll });
  host.slot('sidebar.footer', { render: (box) => box.append(last) });
  host.slot('composer.actions', {
    render: (box) =>
      box.append(button('掷给她看', 'btn btn-plain', () => host.sendUserMessage(`我掷出了 ${roll()} 点。`))),
  });
  host.slot('chat.message.actions', {
    id: 'check',
    render: (box) => box.append(button('检定', 'message-action-btn', () => host.alert(`${roll()} 点`, '检定'))),
  });
  host.slot('settings.tabs', {
    id: 'tabletop-rules',
    label: '跑团规则',
    render: (panel) => {
      panel.innerHTML = '<div class="set-head"><h2>跑团规则</h2></div><p>点数越大越好。</p>';
    },
  });

  const form = document.createElement('label');
  form.className = 'field';
  form.innerHTML = '<span class="field-label">骰子面数</span><input type="number" min="2" class="modal-input">';
  const field = form.querySelector('input');
  host.slot('settings.modal', {
    // The gear on the plug-in's card opens the window that has the plug-in's own id.
    id: 'tabletop',
    label: '跑团桌',
    render: (pane) => pane.append(form),
    onOpen: () => (field.value = sides()),
    // An emptied field gives Number('') = 0, which is stored as 6.
    onClose: () => host.storage.set('sides', Number(field.value) || 6),
  });

  host.theme({
    id: 'tabletop-felt',
    name: '绿绒桌面',
    dots: ['#e9f0e6', '#2f6b4f', '#f6faf3'],
    vars: {
      '--dived-canvas': '#e9f0e6',
      '--dived-cream': '#f6faf3',
      '--dived-panel': '#eff5ec',
      '--dived-green': '#2f6b4f',
      '--dived-green-dark': '#22523b',
    },
  });
  host.setPromptHint('用户在跑团：他报出的骰子点数决定行动的成败。');
});
