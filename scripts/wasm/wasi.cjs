/** What WebAssembly asks of the system. Node's own `node:wasi` can't list folders on Windows. */
const fs = require('node:fs');
const { WASI } = require('@tybys/wasm-util');

const root = { '/': `${process.cwd().slice(0, 2)}/` };

exports.WASI = class extends WASI {
  constructor(options) {
    super({ ...options, preopens: root, fs });
  }
};
