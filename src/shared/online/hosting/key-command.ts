/**
 * Lets the application's key onto a server. The empty line before it: where the file has no line feed at its end, the key
 * would become a part of the last one there.
 */
export const keyCommand = (publicKey: string): string =>
  `mkdir -p ~/.ssh && chmod 700 ~/.ssh && { echo; echo "${publicKey}"; } >> ~/.ssh/authorized_keys && chmod 600 ~/.ssh/authorized_keys`
