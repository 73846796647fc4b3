// @vitest-environment happy-dom

import { beforeEach, expect, test, vi } from 'vitest'
import { connectPage, type PageNames } from './transport.in-page.ts'

const execCommand = vi.fn()
document.execCommand = execCommand
// As browsers name what it holds.
vi.spyOn(DataTransfer.prototype, 'types', 'get').mockImplementation(function (this: DataTransfer) {
  return [...new Set([...this.items].map(({ kind, type }) => (kind === 'file' ? 'Files' : type)))]
})
const names = { message: 'message', signal: 'signal', comment: { start: '', end: '' } } as PageNames
Object.assign(globalThis, { message() {}, signal() {} })
const { receiver } = connectPage(names, {} as never, () => {})

const field = document.body.appendChild(document.createElement('textarea'))
const heard: { text: string; files: number }[] = []
let takesFiles: boolean
field.addEventListener('paste', (event) => {
  const { files, getData } = event.clipboardData!
  heard.push({ text: getData.call(event.clipboardData, 'text/plain'), files: files.length })
  if (takesFiles && files.length > 0) event.preventDefault()
})

beforeEach(() => {
  heard.length = 0
  takesFiles = false
  execCommand.mockClear()
})

/** As the user does it: a picture, and what lies beside it. Answers whether the browser pastes by itself. */
function paste(texts: Record<string, string>): boolean {
  const clipboardData = new DataTransfer()
  for (const [type, text] of Object.entries(texts)) clipboardData.setData(type, text)
  clipboardData.items.add(new File(['png'], 'image.png', { type: 'image/png' }))
  const event = new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData })
  Object.defineProperty(event, 'isTrusted', { value: true })
  return field.dispatchEvent(event)
}

test('copied cells are text, though their picture lies beside them', () => {
  takesFiles = true
  const html = '<style>td { color: red }</style><table><tr><td>цена</td><td>42</td></tr></table>'
  expect(paste({ 'text/plain': 'цена\t42', 'text/html': html })).toBe(true)
  expect(heard).toEqual([{ text: 'цена\t42', files: 0 }])
})

test('a copied picture is a file, and what is written beside it goes into a field that takes no files', () => {
  const copied = { 'text/plain': 'https://a.example/b.png', 'text/html': '<img src="https://a.example/b.png" alt="b">' }
  takesFiles = true
  expect(paste(copied)).toBe(false)
  receiver.pathsKnown([''])
  expect([heard, execCommand.mock.calls]).toEqual([[{ text: copied['text/plain'], files: 1 }], []])

  takesFiles = false
  paste({ 'text/plain': '[1] кнопка съехала' })
  receiver.pathsKnown([''])
  expect(execCommand.mock.calls).toEqual([['insertText', false, '[1] кнопка съехала']])
})
