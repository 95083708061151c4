import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';

/** A way to a server on which packets can vanish, as on the way to a sleeping computer: nobody refuses, nobody answers. */
export async function silentProxy(target: string) {
  const pairs = new Set<[Socket, Socket]>();
  let isSilent = false;

  const proxy = createServer((page) => {
    const server = connect(Number(new URL(target).port), '127.0.0.1');
    const pair: [Socket, Socket] = [page, server];
    pairs.add(pair);
    for (const [from, to] of [pair, [server, page] as const]) {
      from.on('data', (data) => to.write(data));
      from.on('end', () => to.end());
      from.on('error', () => to.destroy());
      from.on('close', () => pairs.delete(pair));
      if (isSilent) from.pause();
    }
  });
  proxy.listen(0, '127.0.0.1');
  await once(proxy, 'listening');

  return {
    url: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
    /** From now on, nothing arrives on either side. */
    fallSilent() {
      isSilent = true;
      for (const socket of [...pairs].flat()) socket.pause();
    },
    /** Lets everything through again. Connections from before may be lost without a word, or broken off. */
    wakeUp(before: 'kept' | 'lost' | 'broken' = 'kept') {
      isSilent = false;
      for (const socket of [...pairs].flat()) {
        if (before === 'kept') socket.resume();
        if (before === 'broken') socket.destroy();
      }
      if (before === 'lost') pairs.clear();
    },
    close() {
      for (const socket of [...pairs].flat()) socket.destroy();
      proxy.close();
    },
  };
}

export type SilentProxy = Awaited<ReturnType<typeof silentProxy>>;
