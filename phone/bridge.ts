/** Runs in the app's page before the app, and gives it what a phone's shell gives. */
import type { PhonePlugins } from '../client/platform/phone/shell.ts';
import { askShell, callShell, outcomeOf } from './call.ts';
import type { Faults } from './contract.ts';
import { saveDialog } from './save-dialog.ts';

/** The phone around this page. Undefined when the page was opened alone. */
const phone = window.parent.phone;

type Plugin<Name extends keyof PhonePlugins> = NonNullable<PhonePlugins[Name]>;

/** A plug-in whose methods run in the stand-in's server. */
const remote = <Name extends keyof PhonePlugins>(name: Name, ...methods: (keyof Plugin<Name> & string)[]) =>
  Object.fromEntries(
    methods.map((method): [string, any] => [method, (record?: object) => callShell(name, method, record)]),
  ) as Plugin<Name>;

/** A plug-in whose methods run in the browser. The server only says whether a call goes wrong. */
function local<Name extends keyof PhonePlugins>(name: Name, plugin: Plugin<Name>): Plugin<Name> {
  let last: Promise<unknown> = Promise.resolve();
  return new Proxy(plugin, {
    get(target, method) {
      const work: unknown = Reflect.get(target, method);
      if (typeof work !== 'function') return work;
      if (method === 'addListener') return work.bind(target);
      return async (record?: object) => {
        const reply = askShell('', name, String(method), record);
        // The server may answer in another order, but a bridge passes calls on as they were made.
        const turn = (last = Promise.allSettled([last, reply]));
        await turn;
        await outcomeOf(await reply);
        try {
          return copied(await work.call(target, copied(record)));
        } catch (error) {
          // The page would not know an error of another page for one.
          throw new Error((error as Error).message);
        }
      };
    },
  });
}

/** A bridge passes JSON on, nothing that another page could change later. */
const copied = (value: unknown) => (value === undefined ? undefined : JSON.parse(JSON.stringify(value)));

const files: Plugin<'OstrelFiles'> = {
  ...remote(
    'OstrelFiles',
    'readdir',
    'stat',
    'readFile',
    'writeFile',
    'appendFile',
    'mkdir',
    'rmdir',
    'deleteFile',
    'rename',
    'getUri',
  ),
  Directory: { Data: 'DATA', Documents: 'DOCUMENTS', ExternalStorage: 'EXTERNAL_STORAGE', Cache: 'CACHE' },
};

const plugins: PhonePlugins = {
  ByokHttp: remote('ByokHttp', 'post', 'get'),
  ByokSecrets: remote('ByokSecrets', 'getSecret', 'setSecret', 'clearSecrets'),
  OstrelNode: remote('OstrelNode', 'start', 'status'),
  OstrelFiles: files,
  OstrelExport: local('OstrelExport', saveDialog(files)),
  ...(phone && { OstrelDevice: local('OstrelDevice', phone.device) }),
};

/** The server writes into the page how late each plug-in comes. */
const delays: Faults['pluginDelays'] = JSON.parse(document.getElementById('pluginDelays')!.textContent);
for (const [name, delay] of Object.entries(delays)) {
  const late = { [name]: plugins[name as keyof PhonePlugins] };
  delete plugins[name as keyof PhonePlugins];
  if (delay !== null) setTimeout(() => Object.assign(plugins, late), delay);
}

globalThis.OstrelShell = {
  isNativePlatform: () => true,
  toLoadableUrl: (uri) => uri.replace('file://', `${location.origin}/_files`),
  plugins,
};

let isHidden = false;
Object.defineProperties(document, {
  hidden: { get: () => isHidden },
  visibilityState: { get: () => (isHidden ? 'hidden' : 'visible') },
});
window.shell = {
  setVisible(isVisible) {
    isHidden = !isVisible;
    document.dispatchEvent(new Event('visibilitychange'));
  },
};
