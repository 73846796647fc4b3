import { text as asText } from '#shared/base'
import type { PhoneNode, PhoneScreen } from '../driver.ts'
import { boxOf, type IosElement, isWorthListing, readElement, type Surroundings, typeOf } from './ios-element.ts'
import { type Box, clipId, isTrue, oneLine, type Size } from './nodes.ts'
import { dedupe } from './order.ts'
import { scanElements, type XmlElement } from './xml.ts'

export type { IosElement } from './ios-element.ts'

/** In points, on every iPhone. */
const STATUS_BAR_PT = 60
const STATUS_ITEM =
  /^\d{1,2}:\d{2}$|полос|сигнал|signal|bars|заряд|аккумулятор|battery|wi-?fi|сотов|cellular|vpn|не беспокоить|геолокац|location/i
const SWITCHED_ON = /^(1|on|вкл|true)$/i

function elementOf({ name, attrs, kids }: XmlElement): IosElement {
  const { label = null, value = null, traits = '', enabled, visible, focused, bundleId } = attrs
  return {
    type: name,
    label,
    name: attrs.name ?? null,
    value,
    traits,
    rect: { x: Number(attrs.x), y: Number(attrs.y), width: Number(attrs.width), height: Number(attrs.height) },
    ...(enabled !== undefined && { isEnabled: enabled === 'true' }),
    ...(visible !== undefined && { isVisible: visible === 'true' }),
    ...(focused !== undefined && { isFocused: focused === 'true' }),
    ...(bundleId && { bundleId }),
    children: kids.map(elementOf),
  }
}

/** WebDriverAgent's page source in XML, which it has sooner than the JSON. Nothing when it holds no element. */
export function parseIosXml(xml: string): IosElement | null {
  const [first] = scanElements(xml, /<(\/?)XCUIElementType(\w*)([^>]*)>/g).kids
  return first ? elementOf(first) : null
}

/** The outermost elements that match, without what lies in them. */
function outermost(element: IosElement, matches: (element: IosElement) => boolean): IosElement[] {
  return matches(element) ? [element] : (element.children ?? []).flatMap((child) => outermost(child, matches))
}

function nodeOf(element: IosElement, { type, role = 'el', text, value }: ReturnType<typeof readElement>): PhoneNode {
  const node: PhoneNode = { role, label: oneLine(text), ...boxOf(element), ref: '' }
  if (value && value !== text && type !== 'SecureTextField') {
    if (role === 'switch' || role === 'check') node.checked = SWITCHED_ON.test(value)
    else node.value = value.toWellFormed()
  }
  const traits = asText(element.traits)
  const selectable = role === 'tab' || role === 'btn' || role === 'cell'
  if (selectable && /\bSelected\b/.test(traits)) node.checked ??= true
  const enabled = element.isEnabled ?? true
  if (enabled === false || enabled === '0' || /\bNotEnabled\b/.test(traits)) node.off = true
  if (isTrue(element.isFocused)) node.focused = true
  const id = asText(element.rawIdentifier).trim()
  if (id && id !== text) node.id = clipId(id)
  return node
}

const inStatusBar = ({ role, label, value = '', y, h }: PhoneNode) =>
  (role === 'el' || role === 'text') && y + h <= STATUS_BAR_PT && STATUS_ITEM.test(`${label} ${value}`.trim())

/** What an iPhone shows. `size`: the screen's in points, when it is known. */
export function iosScreen(root: IosElement, app: string, size?: Size): PhoneScreen {
  const whole = boxOf(root)
  const w = size?.w || whole.w || 0
  const h = size?.h || whole.h || 0
  const nodes: PhoneNode[] = []
  let keyboard = false

  const onScreen = (box: Box) =>
    box.w > 0 && box.h > 0 && box.x + box.w > 1 && box.y + box.h > 1 && !(w && box.x >= w - 1) && !(h && box.y >= h - 1)
  const isShown = (element: IosElement) =>
    (element.isVisible == null || isTrue(element.isVisible)) && onScreen(boxOf(element))

  /** Answers how many elements with a label it has listed. */
  function walk(element: IosElement, around: Surroundings): number {
    const read = readElement(element)
    const shown = isShown(element)
    const isKeyboard = read.type === 'Keyboard'
    keyboard ||= isKeyboard && shown
    const inKeyboard = around.inKeyboard || isKeyboard
    const speaks = read.role && read.role !== 'text' && read.role !== 'img'
    const inside = { label: (speaks && read.text) || around.label, inKeyboard }

    const place = nodes.length
    let labelled = 0
    for (const child of element.children ?? []) labelled += walk(child, inside)
    if (!shown || !isWorthListing(read, { label: around.label, inKeyboard }, labelled)) return labelled
    const node = nodeOf(element, read)
    nodes.splice(place, 0, node)
    return node.label ? labelled + 1 : labelled
  }

  // Nothing behind an alert can be touched, only the alert and the keyboard.
  const modals = outermost(root, (each) => ['Alert', 'Sheet'].includes(typeOf(each)) && isShown(each))
  if (modals.length === 0) walk(root, { label: '', inKeyboard: false })
  else {
    for (const modal of modals) walk(modal, { label: '', inKeyboard: false })
    for (const keys of outermost(root, (each) => typeOf(each) === 'Keyboard'))
      walk(keys, { label: '', inKeyboard: true })
  }
  return {
    app: app || root.bundleId || '',
    w,
    h,
    nodes: dedupe(nodes.filter((node) => !inStatusBar(node))),
    keyboard,
    via: 'ax',
  }
}
