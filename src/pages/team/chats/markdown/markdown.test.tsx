// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { parseMarkdown, plainText } from '#shared/programs/markdown'
import { splitMarkdownChunks } from './chunks.ts'
import { Markdown } from './markdown.tsx'

const html = (text: string): string =>
  renderToStaticMarkup(<Markdown text={text} />)
    .replace(/ (class|draggable)="[^"]*"|<figcaption>.*?<\/figcaption>|<\/?(figure|div|thead|tbody)[^>]*>/g, '')
    .replace(/^<p>(.*)<\/p>$/s, (whole, inner: string) => (inner.includes('<p>') ? whole : inner))

test.each([
  ['# а\n###### б\n####### в', '<h3>а</h3><h6>б</h6><p>####### в</p>'],
  ['## Язык C#\n## Итог ##', '<h4>Язык C#</h4><h4>Итог</h4>'],
  ['#слово', '#слово'],
  ['а  \nб\\\nв\nг', 'а<br/>б<br/>в\nг'],
  ['snake_case_x и _слово_', 'snake_case_x и <em>слово</em>'],
  ['Отчёт_за_май.xlsx и мой__файл__2', 'Отчёт_за_май.xlsx и мой__файл__2'],
  ['test*.ts, spec*.ts, src/**/*.ts', 'test*.ts, spec*.ts, src/**/*.ts'],
  ['**Маска `**/*.ts`:**', '<strong>Маска <code>**/*.ts</code>:</strong>'],
  ['*а **б** в*', '<em>а <strong>б</strong> в</em>'],
  ['2 * 3 * 4', '2 * 3 * 4'],
  ['**а** __б__ ~~в~~ ***г***', '<strong>а</strong> <strong>б</strong> <del>в</del> <strong><em>г</em></strong>'],
  ['\\*а\\* \\я', '*а* \\я'],
  ['`` `а` `` и `**б**` и `', '<code>`а`</code> и <code>**б**</code> и `'],
  ['```а`', '``<code>а</code>'],
  ['www.ya.ru.', '<a href="https://www.ya.ru">www.ya.ru</a>.'],
  ['[**а**](src/(shop)/a.ts "имя")', '<a href="src/(shop)/a.ts"><strong>а</strong></a>'],
  ['[app/[id].ts](<мой проект/[id].ts>)', '<a href="мой проект/[id].ts">app/[id].ts</a>'],
  ['«https://a.ru/б_(в)»', '«<a href="https://a.ru/б_(в)">https://a.ru/б_(в)</a>»'],
  ['**https://a.ru**: а', '<strong><a href="https://a.ru">https://a.ru</a></strong>: а'],
  ['[https://a.ru](https://b.ru)', '<a href="https://b.ru">https://a.ru</a>'],
  ['[а](б в) [г](д)', '[а](б в) <a href="д">г</a>'],
  ['[x](JaVaScRiPt:1) [y](java\u0001script:1) [z](data:text/html,1)', '<a>x</a> <a>y</a> <a>z</a>'],
  ['<script>alert(1)</script>', '&lt;script&gt;alert(1)&lt;/script&gt;'],
  ['```ts\n# а\n\nб', '<pre># а\n\nб</pre>'],
  ['```\n~~~\n```ts\n    ```\nа', '<pre>~~~\n```ts</pre><p>а</p>'],
  ['````md\n```js\nа\n```\n````\nб', '<pre>```js\nа\n```</pre><p>б</p>'],
  ['```ts title="а б"\nв\n```', '<pre>в</pre>'],
  [
    '1. а\n   ```py\n   б\n\n\n   в:\n       г\n   ```\n2. д',
    '<ol start="1"><li><p>а</p><pre>б\n\n\nв:\n    г</pre></li><li><p>д</p></li></ol>',
  ],
  ['- - ```sh\nа\n\n\nб\n    ```\n- в', '<ul><li><ul><li><pre>а\n\n\nб</pre></li></ul></li><li><p>в</p></li></ul>'],
  [
    '10. а\n  - б\n    - в',
    '<ol start="10"><li><p>а</p><ul><li><p>б</p><ul><li><p>в</p></li></ul></li></ul></li></ol>',
  ],
  ['- - -', '<hr/>'],
  ['> а\n> > б\nв', '<blockquote><p>а</p><blockquote><p>б</p></blockquote></blockquote><p>в</p>'],
  ['а | б\n---', '<table><tr><th>а</th><th>б</th></tr></table>'],
  ['|а|\n|:-:|\n|`б|в`|г\\|д|', '<table><tr><th>а</th></tr><tr><td><code>б|в</code></td><td>г|д</td></tr></table>'],
  [
    'а|б\n-|-\n`` Ctrl+` ``|в\nCtrl+`|г',
    '<table><tr><th>а</th><th>б</th></tr><tr><td><code>Ctrl+`</code></td><td>в</td></tr><tr><td>Ctrl+`</td><td>г</td></tr></table>',
  ],
  ['1. раз\n3. три', '<ol start="1"><li><p>раз</p></li><li><p>три</p></li></ol>'],
  ['1. раз\n\n3) три', '<ol start="1"><li><p>раз</p></li></ol><ol start="3"><li><p>три</p></li></ol>'],
  ['- а\n  б\n\n  в\n\nг', '<ul><li><p>а\nб</p><p>в</p></li></ul><p>г</p>'],
  ['- а\n  - б\n+ в', '<ul><li><p>а</p><ul><li><p>б</p></li></ul></li><li><p>в</p></li></ul>'],
])('%j', (text, expected) => {
  expect(html(text)).toBe(expected)
})

test('a growing text keeps all its chunks but the last', () => {
  const text = '# Итог\r\n\r\nабзац\n\n- а\n\n  - ```\n\nб\n    ```\n\n````js\n\nкод\n```\n\nещё\n````\n\n\nконец'
  const chunks = splitMarkdownChunks(text)
  const list = 'абзац\n\n- а\n\n  - ```\n\nб\n    ```'
  expect(chunks).toEqual(['# Итог', list, '````js\n\nкод\n```\n\nещё\n````', 'конец'])
  for (let end = 1; end < text.length; end++) {
    const settled = splitMarkdownChunks(text.slice(0, end)).slice(0, -1)
    expect(settled).toEqual(chunks.slice(0, settled.length))
  }
})

test.each(['строка\n', 'слово ', 'я😀'])('a long text of %j loses nothing where it is cut', async (unit) => {
  const text = `${unit.repeat(5000)}.`
  const paragraph = (await renderPage(<Markdown text={text} />)).querySelector('p')!
  const pieces = [...paragraph.childNodes].map((node) => node.textContent ?? '').filter(Boolean)
  expect([pieces.length > 2, pieces.every((piece) => piece.isWellFormed()), pieces.join('')]).toEqual([
    true,
    true,
    text,
  ])
})

const depthOf = (node: unknown): number =>
  node && typeof node === 'object'
    ? 1 + Object.values(node).reduce<number>((deepest, child) => Math.max(deepest, depthOf(child)), 0)
    : 0

// So long that a search for each opener would take minutes; a busy machine needs seconds even without one.
test.each([
  ['int *a , ', ''],
  ['*', 'x'],
  [' _a', ''],
  ['`', ' x'],
  ['[', ']'],
  ['[a](', ' x)'],
  ['a\n', ''],
  ['>', ''],
  ['- ', 'x'],
  [' ', 'x'],
  ['\n', 'x'],
  ['|', '\n-'],
])('a flood of %j is read through, and nests only so deep', { timeout: 120_000 }, (unit, end) => {
  const flood = unit.repeat(400_000 / unit.length) + end
  // A heading and a fence take one line only.
  for (const text of unit.includes('\n') ? [flood] : [flood, `# ${flood}`, `\`\`\`${flood}!`]) {
    expect(depthOf(splitMarkdownChunks(text).map(parseMarkdown))).toBeLessThan(64)
  }
})

test('no press on a link moves the page; only a click on a web address opens it', async () => {
  const openExternal = vi.fn(async () => {})
  fakeBridge({ openExternal })
  await renderPage(<Markdown text="[сеть](HTTPS://a.ru) [файл](a.ts) [почта](mailto:a@b)" />)
  for (const link of screen.getAllByRole('link')) {
    for (const type of ['click', 'auxclick']) {
      expect(fireEvent(link, new MouseEvent(type, { bubbles: true, cancelable: true }))).toBe(false)
    }
  }
  expect(openExternal.mock.calls).toEqual([['HTTPS://a.ru']])
})

test('a code block says that it was copied, for a moment', async ({ onTestFinished }) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const clipboardWrite = vi.fn().mockResolvedValue(undefined)
  fakeBridge({ clipboardWrite })
  await renderPage(<Markdown text={'```\n  а\n```'} />)
  const button = screen.getByRole('button')
  await act(async () => fireEvent.click(button))
  expect([button.textContent, clipboardWrite.mock.calls]).toEqual(['Скопировано', [['  а']]])
  act(() => void vi.advanceTimersByTime(1200))
  expect(button.textContent).toBe('Копировать')
})

test('a preview has the words of a text without its marks', () => {
  const text = '## Готово\n\n- **Починил** `a.ts`\n- [отчёт](https://a.b)\n\n| a | b |\n| - | - |\n| 1 | 2 |'
  expect(plainText(text)).toBe('Готово Починил a.ts отчёт a b 1 2')
})
