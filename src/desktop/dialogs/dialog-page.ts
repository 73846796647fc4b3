// The small pages of message boxes and choosers. Their scripts run in the page and refer to nothing outside themselves.

import type { MessageBox } from '../types.ts'

export const ANSWER_BINDING = 'yeltoAnswer'

export interface BoxView extends Pick<MessageBox, 'type' | 'title' | 'message' | 'detail' | 'buttons'> {
  defaultButton: number
  cancelButton: number
  /** A field for one line of text, with what stands in it at first. */
  input?: string
}

export interface ChooserView {
  title: string
  folders: boolean
  extensions: string[]
  filterName: string
}

/** What a folder holds, as the chooser shows it. */
export interface Listing {
  folder: string
  parent?: string
  entries: { name: string; path: string; folder: boolean }[]
  error?: string
}

export type DialogAnswer =
  | { kind: 'button'; button: number; text?: string }
  | { kind: 'open'; path: string }
  | { kind: 'create'; folder: string; name: string }
  | { kind: 'choose'; path: string }
  | { kind: 'cancel' }
  | { kind: 'height'; height: number }

type Elements = Pick<
  HTMLElementTagNameMap,
  'button' | 'div' | 'footer' | 'h1' | 'input' | 'li' | 'main' | 'p' | 'span' | 'ul'
>

const FOLDER = encodeURIComponent(
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16" fill="none" stroke="#000" stroke-width="1.4" stroke-linejoin="round">
<path d="M1.75 12V4a1.5 1.5 0 0 1 1.5-1.5h2.9a1 1 0 0 1 .75.35L8 4.25h4.75a1.5 1.5 0 0 1 1.5 1.5V12a1.5 1.5 0 0 1-1.5 1.5h-9.5a1.5 1.5 0 0 1-1.5-1.5z"/></svg>`,
)

const STYLE = `
:root { color-scheme: light dark; --bg: light-dark(#fafafa, #101012); --pane: light-dark(#fff, #18181b);
  --text: light-dark(#18181b, #ededed); --dim: light-dark(#5f5f67, #a1a1a1); --line: light-dark(#dcdce0, #2c2c31);
  --accent: #2a79e8; --warn: light-dark(#b26a00, #e0a03c); --fail: light-dark(#c62f2f, #ef6a6a) }
* { box-sizing: border-box }
body { margin: 0; background: var(--bg); color: var(--text); font: 13px/20px system-ui, Inter, sans-serif; cursor: default }
main { padding: 20px 20px 16px; display: grid; gap: 16px }
h1 { margin: 0; font-size: 15px; font-weight: 600; overflow-wrap: anywhere }
p { margin: 4px 0 0; color: var(--dim); white-space: pre-wrap; overflow-wrap: anywhere }
footer { display: flex; justify-content: flex-end; flex-wrap: wrap; gap: 8px }
button, input { font: inherit; color: inherit; border: 1px solid var(--line); border-radius: 6px; background: var(--pane); padding: 5px 14px }
input { width: 100%; padding: 5px 8px }
button:disabled { opacity: .5 }
button.main { background: var(--accent); border-color: var(--accent); color: #fff }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px }
.text { display: grid; grid-template-columns: auto 1fr; gap: 12px }
.sign { width: 24px; height: 24px; border-radius: 50%; border: 2px solid var(--accent); color: var(--accent); display: grid; place-items: center; font-weight: 700 }
.sign.warning { border-color: var(--warn); color: var(--warn) } .sign.error { border-color: var(--fail); color: var(--fail) }
.chooser { height: 100vh; grid-template-rows: auto 1fr auto; gap: 12px; padding: 16px }
.way { display: flex; gap: 8px } .way button { flex: none }
ul { margin: 0; padding: 4px; list-style: none; overflow: auto; background: var(--pane); border: 1px solid var(--line); border-radius: 9px }
li { padding: 4px 8px; border-radius: 6px; overflow: hidden; text-overflow: ellipsis; white-space: nowrap }
li[aria-selected=true] { background: var(--accent); color: #fff }
li.folder::before { content: ''; display: inline-block; width: 16px; height: 16px; margin-right: 8px; vertical-align: -3px;
  background: currentColor; mask: url("data:image/svg+xml,${FOLDER}") }
li.note { color: var(--dim) }
.note-name { flex: 1; align-self: center; color: var(--dim); overflow: hidden; text-overflow: ellipsis; white-space: nowrap }
`

function showBox(view: BoxView, answer: (value: DialogAnswer) => void) {
  const make = <Tag extends keyof Elements>(tag: Tag, fields: Partial<Elements[Tag]>): Elements[Tag] =>
    Object.assign(document.createElement(tag) as Elements[Tag], fields)
  const signs = { info: 'i', question: '?', warning: '!', error: '×' }

  const words = make('div', {})
  words.append(make('h1', { textContent: view.message, id: 'message' }))
  if (view.detail) words.append(make('p', { textContent: view.detail }))
  const text = make('div', { className: 'text' })
  text.append(
    make('span', { className: `sign ${view.type}`, textContent: signs[view.type], ariaHidden: 'true' }),
    words,
  )

  const field = view.input === undefined ? undefined : make('input', { value: view.input })
  const choose = (button: number) => answer({ kind: 'button', button, text: field?.value })
  const footer = make('footer', {})
  const buttons = view.buttons.map((label, index) =>
    make('button', {
      textContent: label,
      className: index === view.defaultButton ? 'main' : '',
      onclick: () => choose(index),
    }),
  )
  footer.append(...buttons)

  const main = make('main', { role: 'alertdialog' })
  main.setAttribute('aria-labelledby', 'message')
  main.append(text, ...(field ? [field] : []), footer)
  document.body.append(main)
  addEventListener('keydown', (event) => {
    if (event.key === 'Escape') choose(view.cancelButton)
    else if (event.key === 'Enter' && event.target === field) choose(view.defaultButton)
    else if (event.key === 'ArrowLeft' || event.key === 'ArrowRight') {
      const at = buttons.indexOf(document.activeElement as HTMLButtonElement)
      if (at >= 0) buttons[at + (event.key === 'ArrowLeft' ? -1 : 1)]?.focus()
    }
  })
  ;(field ?? buttons[view.defaultButton])?.focus()
  field?.select()
  answer({ kind: 'height', height: main.getBoundingClientRect().height })
}

function showChooser(view: ChooserView, answer: (value: DialogAnswer) => void) {
  const make = <Tag extends keyof Elements>(tag: Tag, fields: Partial<Elements[Tag]>): Elements[Tag] =>
    Object.assign(document.createElement(tag) as Elements[Tag], fields)
  let listing: Listing = { folder: '', entries: [] }
  let selected = -1
  /** The folder that was typed is the answer, once it turns out to be there. */
  let choosesTyped = false

  const open = (path: string) => answer({ kind: 'open', path })
  const path = make('input', { ariaLabel: 'Путь', spellcheck: false })
  path.onkeydown = (event) => {
    if (event.key === 'Enter') open(path.value)
  }
  path.oninput = () => select(-1)
  const up = make('button', { textContent: '↑', title: 'Папка выше', ariaLabel: 'Папка выше' })
  up.onclick = () => listing.parent !== undefined && open(listing.parent)
  const way = make('div', { className: 'way' })
  way.append(up, path)

  const list = make('ul', { role: 'listbox', tabIndex: 0, ariaLabel: view.title })
  const footer = make('footer', {})
  const ok = make('button', { className: 'main', textContent: view.folders ? 'Выбрать папку' : 'Открыть' })
  const cancel = make('button', { textContent: 'Отмена', onclick: () => answer({ kind: 'cancel' }) })
  if (view.folders) {
    const name = make('input', { placeholder: 'Новая папка', ariaLabel: 'Имя новой папки' })
    name.style.width = '160px'
    const create = make('button', { textContent: 'Создать' })
    create.onclick = () => {
      if (name.value.trim()) answer({ kind: 'create', folder: listing.folder, name: name.value.trim() })
      name.value = ''
    }
    name.onkeydown = (event) => {
      if (event.key === 'Enter') create.click()
    }
    footer.append(name, create)
  } else footer.append(make('span', { className: 'note-name', textContent: view.filterName }))
  footer.append(cancel, ok)

  const select = (index: number) => {
    selected = index
    for (const [at, row] of [...list.children].entries()) row.setAttribute('aria-selected', String(at === index))
    list.children[index]?.scrollIntoView({ block: 'nearest' })
    const typed = path.value !== listing.folder
    ok.disabled = index < 0 && !typed && (!view.folders || listing.error !== undefined)
  }
  const act = () => {
    if (selected < 0 && path.value !== listing.folder) {
      choosesTyped = view.folders
      open(path.value)
      return
    }
    const entry = listing.entries[selected]
    if (entry?.folder && !view.folders) open(entry.path)
    else answer({ kind: 'choose', path: entry?.path ?? listing.folder })
  }
  ok.onclick = act

  const show = (next: Listing) => {
    if (choosesTyped && !next.error) answer({ kind: 'choose', path: next.folder })
    choosesTyped = false
    listing = next
    path.value = next.folder
    up.disabled = next.parent === undefined
    const rows = next.entries.map((entry, index) =>
      make('li', {
        role: 'option',
        className: entry.folder ? 'folder' : '',
        textContent: entry.name,
        title: entry.name,
        onclick: () => select(index),
        ondblclick: () => (entry.folder ? open(entry.path) : act()),
      }),
    )
    const note = next.error ?? (rows.length === 0 ? 'Здесь пусто' : undefined)
    list.replaceChildren(...(note ? [make('li', { className: 'note', textContent: note })] : rows))
    select(-1)
  }
  Object.assign(globalThis, { show })

  list.onkeydown = (event) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step) select(Math.max(0, Math.min(listing.entries.length - 1, selected + step)))
    else if (event.key === 'Enter') {
      const entry = listing.entries[selected]
      if (entry?.folder) open(entry.path)
      else act()
    } else if (event.key === 'Backspace') up.click()
    else return
    event.preventDefault()
  }
  addEventListener('keydown', (event) => {
    if (event.key === 'Escape') answer({ kind: 'cancel' })
  })
  const main = make('main', { className: 'chooser' })
  main.append(way, list, footer)
  document.body.append(main)
  list.focus()
  // The main process begins where the last chooser was left.
  open('')
}

/** The colours of the window that asks; without one the desktop's preference decides between light and dark. */
function schemeOf(background?: string): string {
  const [red, green, blue] = background?.match(/[0-9a-f]{2}/gi)?.map((part) => Number.parseInt(part, 16)) ?? []
  if (red === undefined || green === undefined || blue === undefined) return ''
  const light = 0.3 * red + 0.59 * green + 0.11 * blue > 128
  return `:root { color-scheme: ${light ? 'light' : 'dark'}; --bg: ${background} }`
}

function page<View extends { title: string }>(
  view: View,
  script: (view: View, answer: (value: DialogAnswer) => void) => void,
  background?: string,
): string {
  // Nothing in a text may end the script or start markup.
  const data = JSON.stringify(view).replaceAll('<', '\\u003c')
  const title = view.title.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
  return `<!doctype html><html lang="ru"><meta charset="utf-8"><title>${title}</title><style>${STYLE}${schemeOf(background)}</style><body><script>
(${script})(${data}, (value) => ${ANSWER_BINDING}(JSON.stringify(value)))
</script></body></html>`
}

export const boxPage = (view: BoxView, background?: string) => page(view, showBox, background)
export const chooserPage = (view: ChooserView, background?: string) => page(view, showChooser, background)
