/** The program around the page when it runs in a desktop window. Plug-ins open windows of their own through it. */

/** The channel of a WebView2 window to the program around it. */
interface DesktopChannel {
  postMessage(message: object): void;
  addEventListener(type: 'message', listener: (event: { data: unknown }) => void): void;
  removeEventListener(type: 'message', listener: (event: { data: unknown }) => void): void;
}

declare global {
  var chrome: { webview?: DesktopChannel } | undefined;
}

/** Messages to and from the shell, plain records whose `type` says what they mean. Null in a browser. */
export function desktopShell() {
  const channel = globalThis.chrome?.webview;
  if (typeof channel?.postMessage !== 'function') return null;
  return {
    /** Sends a message. Returns whether there was a shell to take it. */
    post(message: object): boolean {
      try {
        channel.postMessage(message);
        return true;
      } catch {
        return false;
      }
    },
    /** Receives the shell's messages. Returns a function that ends the subscription. */
    onMessage(listener: (message: unknown) => void): () => void {
      const listen = ({ data }: { data: unknown }) => listener(data);
      channel.addEventListener('message', listen);
      return () => channel.removeEventListener('message', listen);
    },
  };
}
