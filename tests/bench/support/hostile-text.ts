const COUNTS = [0, 1, 2, 3, 255, 65_535, 1_000_000, 2 ** 31 - 1]
const MODES = [1, 6, 7, 12, 25, 45, 47, 1000, 1004, 1047, 1049, 2004]
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

/** Random escape sequences with extreme counts, the same at each call. */
export function hostileText(characters: number): string {
  let seed = 1
  const below = (limit: number) => {
    seed = (Math.imul(seed, 1_664_525) + 1_013_904_223) >>> 0
    return Math.floor((seed / 2 ** 32) * limit)
  }
  const oneOf = <T>(values: ArrayLike<T>) => values[below(values.length)]!
  const counts = () => Array.from({ length: 1 + below(3) }, () => oneOf(COUNTS)).join(';')
  const character = (first: number, last: number) => String.fromCharCode(first + below(last - first + 1))

  const common = [
    () => `x\x1b[${oneOf(COUNTS)}${oneOf('STLMIZb@PX')}`,
    () => `\x1b[${oneOf(['', '', '?', '>'])}${counts()}${oneOf(['', '', '', ' ', "'", '$', '!'])}${character(64, 126)}`,
    () => `\x1b[?${oneOf(MODES)}${oneOf('hl')}`,
    () => `\x1b${oneOf(['', '#', '('])}${character(48, 126)}`,
    () => `\x1b]8;;https://example.com/${below(1e6)}\x07link`,
    () => `жук 日本😀${character(0, 159)}\r\n`,
  ]
  const rare = [
    () => `a${'\u0301'.repeat(30_000)}\x1b[${oneOf(COUNTS)}b`,
    () => oneOf(['\x1bc', '\x1b[2147483647S', '\x1b[6n', '\x1b]104\x07', '\x1b[?1049h\x1b[?1049l']).repeat(2000),
    () => `\x1b]${oneOf([0, 4, 8, 10, 52, 104])};${'1;'.repeat(oneOf([4000, 50_000]))}\x07`,
    () => `\x1b]4;${'1;#123456;'.repeat(800)}\x07`,
    () => `\x1bPq"1;1;${oneOf(COUNTS)};${oneOf(COUNTS)}!${oneOf(COUNTS)}~\x1b\\`,
    () => {
      const size = `width=${oneOf(['1px', '999', '4000px'])};height=${oneOf(['999', '4000px', '16000000px'])}`
      return `\x1b]1337;File=inline=1;size=70;preserveAspectRatio=0;${size}:${DOT}\x07`
    },
  ]
  let text = ''
  while (text.length < characters) text += oneOf(below(2000) === 0 ? rare : common)()
  return text
}
