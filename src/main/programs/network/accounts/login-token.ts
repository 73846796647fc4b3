// Claude Code's long-lived login token, as `claude setup-token` prints it: coloured, and wrapped by the program itself.

/** A whole token has about so many characters after its prefix. */
const USUAL_LENGTH = 90
const SHORTEST_PRINTED = 60

const ESCAPE = String.raw`\x1b\[[0-9;?]*[ -/]*[@-~]`
const COLOUR = String.raw`\x1b\[[0-9;:]*m`
/** Blanks, and the cursor moves that a program or a saved history has in their place. */
const BLANK = String.raw`(?:[ \t]|\x1b\[[0-9;:]*[mCGKX])`
const BREAK = String.raw`${BLANK}*(?:\r*\n|\r?\x1b\[1?[BE])(?:\r|${BLANK})*`
const GAP = `(?:${BREAK}|(?:${COLOUR})*)`

const PREFIX = new RegExp(`${[...'sk-ant-oat'].join(GAP)}(?:${GAP}\\d)*${GAP}-`, 'g')
const WORD = new RegExp(String.raw`(?:[\w-]|${COLOUR})*`, 'y')
const NEXT_LINE = new RegExp(BREAK, 'y')
const LINE_END = new RegExp(String.raw`${BLANK}*(?:[\r\n]|\x1b\[\d*[BE]|$)`, 'y')
const UNFINISHED = new RegExp(String.raw`(?:\r|${BLANK}|\x1b(?:\[[0-9;:?]*)?)*$`, 'y')
const NOT_OF_TOKEN = new RegExp(String.raw`${ESCAPE}|[^\w-]`, 'g')
const ESCAPE_OR_CHARACTER = new RegExp(String.raw`(${ESCAPE})|[\w-]`, 'g')

function matchAt(pattern: RegExp, text: string, at: number): string | undefined {
  pattern.lastIndex = at
  return pattern.exec(text)?.[0]
}

const bare = (piece: string) => piece.replace(NOT_OF_TOKEN, '')

/**
 * Where the token that goes on at `from` ends. It goes on in a next line that holds nothing else; `eager` also takes
 * the first word of a line while the token is too short to be whole. `open`: more output may still lengthen it.
 */
function endOfToken(text: string, from: number, eager: boolean): { end: number; open: boolean } {
  let end = from + (matchAt(WORD, text, from)?.length ?? 0)
  let length = bare(text.slice(from, end)).length
  for (;;) {
    const gap = matchAt(NEXT_LINE, text, end)
    const start = end + (gap?.length ?? 0)
    const word = gap === undefined ? '' : (matchAt(WORD, text, start) ?? '')
    const after = start + word.length
    const open = matchAt(UNFINISHED, text, after) !== undefined
    const alone = matchAt(LINE_END, text, after) !== undefined
    if (!bare(word) || !(alone || (eager && length < USUAL_LENGTH))) return { end, open }
    end = after
    length += bare(word).length
  }
}

/** A quick test for long histories; one line break inside the prefix leaves one of these halves whole. */
const mayHoldToken = (text: string) => text.includes('sk-an') || text.includes('t-oat')

export function redactLoginTokens(text: string): string {
  if (!mayHoldToken(text)) return text
  let redacted = ''
  let done = 0
  for (const { index, 0: prefix } of text.matchAll(PREFIX)) {
    const from = index + prefix.length
    if (from < done) continue
    const { end } = endOfToken(text, from, true)
    redacted += text.slice(done, from) + text.slice(from, end).replace(ESCAPE_OR_CHARACTER, (_, kept) => kept ?? '•')
    done = end
  }
  return redacted + text.slice(done)
}

/** The last token in a program's output that is surely whole. `ended`: no more output will come. */
export function findLoginToken(output: string, ended = false): string | undefined {
  if (!mayHoldToken(output)) return undefined
  const tokens = [...output.matchAll(PREFIX)].map(({ index, 0: prefix }) => {
    const { end, open } = endOfToken(output, index + prefix.length, false)
    return open && !ended ? '' : bare(output.slice(index, end))
  })
  return tokens.findLast((token) => token.length >= SHORTEST_PRINTED)
}

export const isLoginToken = (token: string): boolean => /^sk-ant-oat\d*-[\w-]{40,}$/.test(token)
