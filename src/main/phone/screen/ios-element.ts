// One element of an iPhone's screen, and whether agents need to know of it.

import { text as asText } from '#shared/base'
import { type Box, oneLine, TYPED } from './nodes.ts'

type Flag = boolean | string | number | null

/** As WebDriverAgent writes it in JSON. */
export interface IosElement {
  type: string
  label?: string | null
  name?: string | null
  value?: string | number | boolean | null
  traits?: string | null
  rect?: { x: number; y: number; width: number; height: number } | null
  isEnabled?: Flag
  isVisible?: Flag
  isFocused?: Flag
  rawIdentifier?: string | null
  /** Of the application. */
  bundleId?: string
  children?: IosElement[] | null
}

const IOS_ROLE = new Map([
  ['Button', 'btn'],
  ['StaticText', 'text'],
  ['TextField', 'field'],
  ['SecureTextField', 'secure'],
  ['SearchField', 'search'],
  ['TextView', 'field'],
  ['Switch', 'switch'],
  ['Toggle', 'switch'],
  ['CheckBox', 'check'],
  ['RadioButton', 'check'],
  ['Cell', 'cell'],
  ['Link', 'link'],
  ['Image', 'img'],
  ['Icon', 'icon'],
  ['Tab', 'tab'],
  ['Slider', 'slider'],
  ['Picker', 'picker'],
  ['PickerWheel', 'picker'],
  ['SegmentedControl', 'tab'],
  ['Stepper', 'btn'],
  ['MenuItem', 'menu'],
  ['Alert', 'alert'],
])

/** The first that fits. */
const TRAIT_ROLE: readonly [RegExp, string][] = [
  [/\bButton\b/, 'btn'],
  [/\bLink\b/, 'link'],
  [/\bSearchField\b/, 'search'],
  [/\bKeyboardKey\b/, 'btn'],
  [/\bAdjustable\b/, 'slider'],
  [/\bTabBar\b/, 'tab'],
  [/\bImage\b/, 'img'],
  [/\b(StaticText|Header)\b/, 'text'],
]

const IOS_SCROLL = new Set(['ScrollView', 'Table', 'CollectionView', 'WebView'])
const IOS_CONTAINER = new Set([
  'Application',
  'Window',
  'Other',
  'Group',
  'StatusBar',
  'NavigationBar',
  'TabBar',
  'Toolbar',
  'Keyboard',
  'Sheet',
  ...IOS_SCROLL,
])
/** The letters of a keyboard are no use to whoever can type; the keys that send or finish are. */
const KEYBOARD_KEEP =
  /^(return|ввод|готово|done|next|далее|go|перейти|search|найти|поиск|send|отправ|join|войти|продолжить|continue)/i
/** The name of a symbol of the system, such as chevron.right. */
const SF_SYMBOL = /^[a-z\d]+(\.[a-z\d]+)+$/

const roleByTraits = (traits: string) => TRAIT_ROLE.find(([pattern]) => pattern.test(traits))?.[1]

export const typeOf = ({ type }: IosElement): string => asText(type).replace(/^XCUIElementType/, '')

/** What is not a number stays none, and such a box is nowhere on the screen. */
export const boxOf = ({ rect }: IosElement): Box => ({
  x: Number(rect?.x),
  y: Number(rect?.y),
  w: Number(rect?.width),
  h: Number(rect?.height),
})

export function readElement(element: IosElement) {
  const type = typeOf(element)
  const ownLabel = asText(element.label).trim()
  return {
    type,
    role: IOS_ROLE.get(type) ?? roleByTraits(asText(element.traits)),
    ownLabel,
    text: ownLabel || asText(element.name).trim(),
    value: asText(element.value).trim(),
  }
}

export interface Surroundings {
  /** Of the nearest element around it that is more than text. */
  label: string
  inKeyboard: boolean
}

export function isWorthListing(
  { type, role, ownLabel, text, value }: ReturnType<typeof readElement>,
  around: Surroundings,
  labelledBelow: number,
): boolean {
  if (type === 'Application' || type === 'Window') return false
  if (around.inKeyboard) {
    if (type !== 'Button' || !KEYBOARD_KEEP.test(text)) return false
  } else if (role === 'text' || role === 'img') {
    if (!text || oneLine(around.label).includes(oneLine(text))) return false
  } else if (!role) {
    if (!ownLabel || IOS_SCROLL.has(type)) return false
    if (IOS_CONTAINER.has(type) && (type !== 'Other' || labelledBelow > 0)) return false
  }
  if ((role === 'img' || role === 'icon') && (!text || SF_SYMBOL.test(text))) return false
  const speaksForItself = text || value || (role && TYPED.has(role))
  return Boolean(speaksForItself) || labelledBelow === 0
}
