/**
 * What a key means together with Ctrl or Cmd: the letter that it types, also on Dvorak or a French keyboard. Where another
 * script is typed, its place tells: Ctrl+С is Ctrl+C.
 */
export const letterOf = ({ code, key }: Record<'code' | 'key', string>): string =>
  (/^[!-~]$/.test(key) ? key : (/^Key([A-Z])$/.exec(code)?.[1] ?? key)).toLowerCase()
