/** The computer on which the page's server runs, and the persona works. */

/**
 * Whether the page is open on that computer. It doesn't know if the user has opened it there by the computer's address in
 * the network.
 */
export const isOnServersComputer = () => ['127.0.0.1', 'localhost', '[::1]'].includes(location.hostname);

/** What the user reads for that computer. */
export const serversComputer = () => (isOnServersComputer() ? '这台电脑' : '运行本应用的电脑');
