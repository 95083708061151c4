// Runs before index.js. Scripts of one plug-in share what they put on the global object.
globalThis.diceRandom = (sides) => 1 + Math.floor(Math.random() * sides);
