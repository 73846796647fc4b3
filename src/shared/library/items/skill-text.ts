// A skill is a folder with a `SKILL.md`: front matter with a name and a description, then the instructions.

export interface SkillText {
  /** Empty when the front matter has none. */
  name: string
  description: string
  body: string
  hasFrontmatter: boolean
}

/** What is wrong with the name of a skill's folder, in words for the user. */
export function validateSlug(slug: string): string | undefined {
  if (!slug) return 'Придумайте короткое имя скилла.'
  if (!/^[a-z0-9-]{2,48}$/.test(slug)) {
    return 'Имя — только строчные латинские буквы, цифры и дефис, от 2 до 48 символов.'
  }
  return /^-|-$/.test(slug) ? 'Имя не может начинаться или заканчиваться дефисом.' : undefined
}

const ESCAPES: Readonly<Record<string, string>> = { n: '\n', t: '\t', '"': '"', '\\': '\\', '/': '/' }

function unquote(value: string): string {
  // A block's lines follow, each indented.
  if (/^[>|]-?$/.test(value)) return ''
  const [, quote, inside = ''] = /^(["'])(.*)\1$/s.exec(value) ?? []
  if (quote === '"') return inside.replace(/\\(.)/g, (pair, letter: string) => ESCAPES[letter] ?? pair)
  return quote ? inside.replaceAll("''", "'") : value
}

const isFence = (line = ''): boolean => /^---[ \t]*\r?$/.test(line)

/** The lines of the front matter, where there is any, and what follows them. */
export function splitFrontmatter(text: string): { lines?: string[]; rest: string[] } {
  const lines = text.replace(/^\uFEFF/, '').split('\n')
  // Between the two fences stands at least one line.
  const end = isFence(lines[0]) ? lines.findIndex((line, i) => i > 1 && isFence(line)) : -1
  return end < 0 ? { rest: lines } : { lines: lines.slice(1, end), rest: lines.slice(end + 1) }
}

/** The line after the last one of the value that begins in line `at`: its further lines are indented. */
export function endOfValue(lines: readonly string[], at: number): number {
  let end = at + 1
  for (let next = end; next < lines.length && !/^\S/.test(lines[next]!); next++) {
    // A blank line parts two paragraphs of the value, or belongs to what follows it.
    if (lines[next]!.trim()) end = next + 1
  }
  return end
}

export function parseFrontmatter(text: string): SkillText {
  const { lines, rest } = splitFrontmatter(text)
  if (!lines) return { name: '', description: '', body: rest.join('\n').trim(), hasFrontmatter: false }

  const values = new Map<string, string>()
  for (const [at, line] of lines.entries()) {
    const [, name, value = ''] = /^([\w-]+)\s*:\s*(.*)$/.exec(line.trimEnd()) ?? []
    if (!name) continue
    const more = lines.slice(at + 1, endOfValue(lines, at)).map((next) => next.trim())
    values.set(name.toLowerCase(), [unquote(value), ...more].filter(Boolean).join(' '))
  }
  while (rest[0]?.trim() === '') rest.shift()
  return {
    name: values.get('name') ?? '',
    description: values.get('description') ?? '',
    body: rest.join('\n').trimEnd(),
    hasFrontmatter: true,
  }
}
