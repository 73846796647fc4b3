import { cut, foldSpaces } from '#shared/base'
import type { PickView } from '#shared/browser'

const ROLE_RU: Readonly<Record<string, string>> = {
  button: 'кнопка',
  link: 'ссылка',
  textbox: 'поле',
  searchbox: 'поле поиска',
  combobox: 'список',
  listbox: 'список',
  list: 'список',
  option: 'пункт списка',
  checkbox: 'галочка',
  radio: 'переключатель',
  switch: 'переключатель',
  slider: 'ползунок',
  spinbutton: 'счётчик',
  menuitem: 'пункт меню',
  tab: 'вкладка',
  heading: 'заголовок',
  image: 'картинка',
  img: 'картинка',
  listitem: 'пункт',
  table: 'таблица',
  row: 'строка',
  cell: 'ячейка',
  form: 'форма',
  navigation: 'меню',
  dialog: 'окно',
  video: 'видео',
  audio: 'звук',
  paragraph: 'абзац',
  p: 'абзац',
  span: 'текст',
  div: 'блок',
  section: 'блок',
  generic: 'блок',
}

const short = (text: string, most: number): string => cut(foldSpaces(text), most)

/** In one line, as in: кнопка «Отправить» */
export function pickLabel({ role, tag, name, text, selector }: PickView): string {
  const key = (role || tag).toLowerCase()
  const word = (Object.hasOwn(ROLE_RU, key) ? ROLE_RU[key] : key) || 'элемент'
  const called = short(name || text, 34)
  return [word, called ? `«${called}»` : short(selector, 30)].filter(Boolean).join(' ')
}

/**
 * Claude Code reads the file that a message names by "@path", asking nobody, and these are words of a page. It drops
 * invisible characters first. Addresses and folders such as "src/@ui" keep theirs.
 */
const namesNoFile = (text: string) => text.replace(/(?<![\w/])@/g, '＠')

/** What is typed into the agent's input: its tools take the id. Without a line break it sends nothing. */
export function pickMention(pick: PickView): string {
  const { id, selector, source, component } = pick
  const origin = source ? short(source, 70) : component && `<${short(component, 40)}>`
  const parts = [pickLabel(pick), short(selector, 60), origin].map(
    (part) => part && namesNoFile(part.replace(/[[\]]/g, '')),
  )
  return `[браузер ${[id, ...parts].filter(Boolean).join(' · ')}] `
}
