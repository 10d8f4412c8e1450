const LOCAL_SERVER = /https?:\/\/(?:localhost|127\.0\.0\.1)(?::\d+)?(?:\/\S*)?/;

/** The first address of a server on this computer that a command's output names. */
export const localServerUrl = (output: string): string | undefined => LOCAL_SERVER.exec(output)?.[0];

export const isLocalServerUrl = (url: string): boolean => LOCAL_SERVER.exec(url)?.[0] === url;
