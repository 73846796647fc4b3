import type { PhoneNode, PhoneScreen } from '../driver.ts'
import { androidRole, isOn } from './android-role.ts'
import { type Box, clipId, oneLine, type Size, TYPED } from './nodes.ts'
import { dedupe } from './order.ts'
import { scanElements, type XmlElement } from './xml.ts'

const SYSTEM_UI = 'com.android.systemui'
const KEYBOARD_PACKAGE = /inputmethod|keyboard|gboard|swiftkey|\.ime\b/i
/** What a row without a text of its own is called by. */
const BORROWED_TEXTS = 3

/** The dump of uiautomator; nothing when it holds no node. */
function parseUiXml(xml: string): XmlElement | null {
  const root = scanElements(xml, /<(\/?)(node)(?=[\s/>])([^>]*)>/g)
  return root.kids.length > 0 ? root : null
}

function boundsOf({ attrs }: XmlElement): Box | undefined {
  const found = /^\[(-?\d+),(-?\d+)\]\[(-?\d+),(-?\d+)\]$/.exec(attrs.bounds ?? '')
  if (!found) return undefined
  const [x, y, right, bottom] = found.slice(1).map(Number) as [number, number, number, number]
  return { x, y, w: right - x, h: bottom - y }
}

const ownText = ({ attrs }: XmlElement): string => attrs.text?.trim() || attrs['content-desc']?.trim() || ''

const nameIn = (resourceId = ''): string => resourceId.slice(resourceId.lastIndexOf('/') + 1)

const passiveKids = ({ kids }: XmlElement): XmlElement[] => kids.filter(({ attrs }) => !isOn(attrs.clickable))

function textsBelow(element: XmlElement, texts: string[] = []): string[] {
  for (const kid of passiveKids(element)) {
    const text = ownText(kid)
    if (text) texts.push(text)
    if (texts.length <= BORROWED_TEXTS) textsBelow(kid, texts)
  }
  return texts
}

const passiveBelow = (element: XmlElement): XmlElement[] =>
  passiveKids(element).flatMap((kid) => [kid, ...passiveBelow(kid)])

function nodeOf({ attrs }: XmlElement, box: Box, label: string): PhoneNode | undefined {
  const role = androidRole(attrs)
  const typed = TYPED.has(role)
  const clickable = isOn(attrs.clickable) || isOn(attrs['long-clickable'])
  const scrolls = isOn(attrs.scrollable)
  if (!(clickable || isOn(attrs.checkable) || typed || label || (scrolls && role === 'list'))) return undefined

  const node: PhoneNode = { role: scrolls && !label ? 'list' : role, label: oneLine(label), ...box, ref: '' }
  const name = nameIn(attrs['resource-id'])
  const text = attrs.text?.trim()
  if (typed && role !== 'secure' && text && text !== attrs.hint?.trim()) {
    node.value = text.toWellFormed()
    node.label = oneLine(attrs.hint?.trim() || attrs['content-desc']?.trim() || name)
  }
  if (isOn(attrs.checkable)) node.checked = isOn(attrs.checked)
  if (attrs.enabled === 'false') node.off = true
  if (isOn(attrs.focused)) node.focused = true
  if (scrolls) node.scroll = true
  if (name) node.id = clipId(name)
  return node
}

/** What an Android phone shows, from its dump. `size`: the screen's, when it is known. */
export function androidScreen(xml: string, size?: Size): PhoneScreen {
  let { w, h } = size ?? { w: 0, h: 0 }
  let app = ''
  let keyboard = ''
  const nodes: PhoneNode[] = []
  /** Elements that have given their texts to the row around them. */
  const spoken = new Set<XmlElement>()

  function walk(element: XmlElement) {
    const { attrs } = element
    const from = attrs.package ?? ''
    if (KEYBOARD_PACKAGE.test(from)) {
      keyboard ||= from
      return
    }
    if (from !== SYSTEM_UI) app ||= from

    const box = boundsOf(element)
    if (box && box.w > 0 && box.h > 0 && !spoken.has(element) && attrs['visible-to-user'] !== 'false') {
      let label = ownText(element)
      let inside: XmlElement[] = []
      if (!label && (isOn(attrs.clickable) || isOn(attrs['long-clickable']))) {
        label = textsBelow(element).slice(0, BORROWED_TEXTS).join(' · ')
        if (label) inside = passiveBelow(element)
        for (const each of inside) spoken.add(each)
      }
      const node = nodeOf(element, box, label)
      if (node) nodes.push(node)
      // The row of a setting: without its switch's state, an agent would see no change and touch it again.
      const [state, ...others] = inside.filter(({ attrs }) => isOn(attrs.checkable))
      if (node && state && others.length === 0) node.checked ??= isOn(state.attrs.checked)
    }
    element.kids.forEach(walk)
  }

  for (const top of parseUiXml(xml)?.kids ?? []) {
    const box = boundsOf(top)
    if (box) {
      w ||= box.x + box.w
      h ||= box.y + box.h
    }
    walk(top)
  }
  // A keyboard's window may come first, but it is the app in front only when there is no other.
  return { app: app || keyboard, w, h, nodes: dedupe(nodes), keyboard: keyboard !== '', via: 'ax' }
}
