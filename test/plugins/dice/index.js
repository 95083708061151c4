OstrelMods.register('dice', (host) => {
  function roll(sides = 6) {
    const points = globalThis.diceRandom(sides);
    host.emit('dice-rolled', { sides, points });
    return points;
  }
  host.service('dice', { roll });
  // Other plug-ins get this from `host.require('dice').api`.
  return { roll };
});
