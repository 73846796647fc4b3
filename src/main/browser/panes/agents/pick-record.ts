import type { RawPick } from '#main/browser/automation'
import type { PickRecord, PickView } from '#shared/browser'

/** Control characters and those without a width: a page must not press keys in the terminal that its words go to. */
const UNSEEN = /[\p{Cc}\p{Cf}\p{Co}\p{Cn}\p{Cs}\p{Zl}\p{Zp}]+/gu

function cut(text: unknown, most: number): string {
  const clean = String(text ?? '')
    .replace(UNSEEN, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  // A pair that the cut parts is half a character.
  return clean.length > most ? `${clean.slice(0, most - 1).replace(/\p{Surrogate}$/u, '')}…` : clean
}

const record = (raw: Record<string, string>, most: number, nameLength: number, valueLength: number) =>
  Object.fromEntries(
    Object.entries(raw)
      .filter(([name]) => name.toLowerCase() !== 'value')
      .slice(0, most)
      .map(([name, value]) => [cut(name, nameLength), cut(value, valueLength)]),
  )

const whole = (value: number) => (Number.isFinite(value) ? Math.round(value) : 0)

/** What agents and pages see of an element: short, and without what was typed into a password field. */
export function sanitizePick(raw: RawPick): Omit<PickRecord, 'id' | 'pickedAt'> {
  const { isPassword, rect } = raw
  const tag = cut(raw.tag, 24) || 'element'
  const value = isPassword ? '' : cut(raw.value, 120)
  const [component, source, title] = [cut(raw.component, 80), cut(raw.source, 200), cut(raw.title, 160)]
  const styles = record(raw.styles, 12, 40, 80)
  return {
    tag,
    role: cut(raw.role, 32),
    name: cut(raw.name, 120),
    text: isPassword ? '' : cut(raw.text, 200),
    ...(value && { value }),
    selector: cut(raw.selector, 300),
    attrs: record(raw.attrs, 20, 60, 160),
    ancestors: raw.ancestors.slice(0, 6).map((ancestor) => cut(ancestor, 80)),
    ...(component && { component }),
    ...(source && { source }),
    rect: { x: whole(rect.x), y: whole(rect.y), width: whole(rect.width), height: whole(rect.height) },
    ...(Object.keys(styles).length > 0 && { styles }),
    html: isPassword ? `<${tag} type="password">` : cut(raw.html, 800),
    url: cut(raw.url, 2048),
    ...(title && { title }),
  }
}

export const pickView = ({ id, tag, role, name, text, selector, component, source }: PickRecord): PickView => ({
  id,
  tag,
  role,
  name,
  text,
  selector,
  ...(component && { component }),
  ...(source && { source }),
})
