// The text of a skill's file, as the user's form writes it.
import { endOfValue, parseFrontmatter, splitFrontmatter } from '#shared/library/items'

export interface SkillContent {
  slug: string
  description: string
  instructions: string
}

function descriptionLine(description: string): string {
  const line = description.replace(/[\r\n]+/g, ' ').trim()
  return `description: "${line.replace(/[\\"]/g, '\\$&')}"`
}

const withBody = (lines: readonly string[], instructions: string): string =>
  `${['---', ...lines, '---', '', instructions.replaceAll('\r\n', '\n').trim()].join('\n')}\n`

export const buildSkillMd = ({ slug, description, instructions }: SkillContent): string =>
  withBody([`name: ${slug}`, descriptionLine(description)], instructions)

/** Whether the text looks as the user's form leaves a new skill. */
export function isFormText(slug: string, text: string): boolean {
  const { description, body: instructions } = parseFrontmatter(text)
  return buildSkillMd({ slug, description, instructions }) === text
}

/** What else the front matter says stays, such as a licence or the tools allowed. */
export function patchSkillMd(text: string, content: SkillContent): string {
  const { lines } = splitFrontmatter(text)
  if (!lines) return buildSkillMd(content)
  const open = new Map([
    ['name', `name: ${content.slug}`],
    ['description', descriptionLine(content.description)],
  ])
  const kept: string[] = []
  for (let at = 0; at < lines.length; ) {
    const key = /^([\w-]+)\s*:/.exec(lines[at]!)?.[1]?.toLowerCase() ?? ''
    const replacement = open.get(key)
    open.delete(key)
    kept.push(replacement ?? lines[at]!.trimEnd())
    at = replacement === undefined ? at + 1 : endOfValue(lines, at)
  }
  return withBody([...open.values(), ...kept], content.instructions)
}
