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

export function parseFrontmatter(text: string): SkillText {
  const whole = text.replace(/^\uFEFF/, '')
  const lines = whole.split('\n')
  // Between the two fences stands at least one line.
  const end = isFence(lines[0]) ? lines.findIndex((line, i) => i > 1 && isFence(line)) : -1
  if (end < 0) return { name: '', description: '', body: whole.trim(), hasFrontmatter: false }

  const values = new Map<string, string>()
  let key: string | undefined
  for (const line of lines.slice(1, end)) {
    if (key && /^\s+\S/.test(line)) {
      values.set(key, [values.get(key), line.trim()].filter(Boolean).join(' '))
      continue
    }
    const [, name, value = ''] = /^([\w-]+)\s*:\s*(.*)$/.exec(line.trimEnd()) ?? []
    key = name?.toLowerCase()
    if (key) values.set(key, unquote(value))
  }
  const body = lines.slice(end + 1)
  while (body[0]?.trim() === '') body.shift()
  return {
    name: values.get('name') ?? '',
    description: values.get('description') ?? '',
    body: body.join('\n').trimEnd(),
    hasFrontmatter: true,
  }
}
