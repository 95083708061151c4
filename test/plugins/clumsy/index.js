/**
 * Breaks as `localStorage.clumsy` says while it starts:
 * - "script": throws while its script runs
 * - "factory", "later", "never": its factory throws, fails later, or doesn't end
 * - "stolen": registers under the name of another plug-in
 * - "late": registers when its script is over
 * - "callbacks": starts well, then fails whenever it is called
 */
{
  const fault = localStorage.getItem('clumsy');
  const name = fault === 'stolen' ? 'dice' : 'clumsy';
  const fail = () => {
    throw new Error('又打翻了');
  };

  const start = (host) => {
    host.slot('header.actions', { id: 'cup', label: '杯子', onClick: fault === 'callbacks' ? fail : () => {} });
    host.setPromptHint('桌上有一只杯子。');
    host.on('bump', fault === 'callbacks' ? fail : () => {});
    if (fault === 'factory') fail();
    if (fault === 'later') return Promise.resolve().then(fail);
    if (fault === 'never') return new Promise(() => {});
  };

  if (fault === 'script') fail();
  if (fault === 'late') setTimeout(() => OstrelMods.register(name, start));
  else OstrelMods.register(name, start);
}
