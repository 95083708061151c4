OstrelMods.register('wishes', (host) => {
  const { api } = host.require('stars');
  host.slot('sidebar.footer', { render: (box) => box.append(api.fold()) });
});
