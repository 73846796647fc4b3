import type { XmlElement } from './xml.ts'

/** By the class, the first that fits. A second role is for what can be clicked. */
const ROLES: readonly [RegExp, string, string?][] = [
  [/switch|toggle/i, 'switch'],
  [/checkbox|radiobutton|checkedtextview/i, 'check'],
  [/button|chip/i, 'btn'],
  [/seekbar|slider/i, 'slider'],
  [/spinner|picker/i, 'picker'],
  [/^tab/i, 'tab'],
  [/imageview|image$/i, 'img', 'btn'],
  [/textview|^text$/i, 'text', 'btn'],
  [/recyclerview|listview|scrollview|gridview|viewpager|lazycolumn|lazyrow/i, 'list'],
]

export const isOn = (attribute: string | undefined): boolean => attribute === 'true'

export function androidRole(attrs: XmlElement['attrs']): string {
  if (isOn(attrs.password)) return 'secure'
  const kind = attrs.class?.split('.').at(-1) ?? ''
  if (/edittext|autocomplete/i.test(kind)) return /search/i.test(attrs['resource-id'] ?? '') ? 'search' : 'field'
  const clickable = isOn(attrs.clickable)
  const found = ROLES.find(([pattern]) => pattern.test(kind))
  if (found) return (clickable && found[2]) || found[1]
  return clickable || isOn(attrs['long-clickable']) ? 'btn' : 'el'
}
