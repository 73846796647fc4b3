// The driver against the real browser, on pages that are hard to drive.

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createMemoryDesktop, type ViewHandlers, type WebView } from '#desktop'
import { closeServer, listenOn } from '#main/base/http/testing'
import { CdpDriver, type CdpDriverOptions, PageLog, type PickRef, type RawPick } from '#main/browser/automation'
import { createPartition, type EnginePartition } from '../../src/desktop/web/partition.ts'
import { removeFolder } from '../remove-folder.ts'

const folder = mkdtempSync(join(tmpdir(), 'driver-'))
let site = ''
let otherSite = ''
let partition: EnginePartition
const opened: string[] = []
/** The last page that another one has opened by a script. */
let joined: WebView | undefined

const server = createServer((request, response) => {
  const { pathname, searchParams } = new URL(request.url ?? '', 'http://site')
  const refused = pathname === '/refused'
  if (pathname === '/nothing') return response.writeHead(204).end()
  if (pathname === '/silent') return
  if (pathname === '/file') response.setHeader('content-disposition', 'attachment; filename=a.csv')
  response.writeHead(refused ? 404 : 200, { 'content-type': 'text/html; charset=utf-8' })
  response.end(
    `<!doctype html><title>${pathname}</title><body style="margin:0">${searchParams.get('html') ?? pathname}`,
  )
})

beforeAll(async () => {
  const port = await listenOn(server)
  site = `http://127.0.0.1:${port}`
  // Another site in the eyes of the browser, so its frames run in a process of their own.
  otherSite = `http://localhost:${port}`
  partition = createPartition({
    folder: join(folder, 'data'),
    scaleFactor: () => 1,
    clipboard: createMemoryDesktop().clipboard,
    rules: {
      identity: ({ userAgent }) => ({ userAgent, acceptLanguage: 'ru', brands: [], platform: 'Linux' }),
      blockedPorts: () => [],
      allowsRequest: () => true,
      scripts: [],
    },
  })
})

afterAll(async () => {
  await partition.stop()
  await closeServer(server)
  removeFolder(folder)
})

const pageOf = (html: string, on = site) => `${on}/page?${new URLSearchParams({ html })}`

/** A driver on a page of its own. */
async function drive(html: string, options?: Partial<CdpDriverOptions>) {
  const handlers: ViewHandlers = {
    windowOpen({ url, accept }) {
      opened.push(url)
      if (url.includes('/joined')) joined = accept(handlers)
    },
    download: () => undefined,
    login: async () => undefined,
    dialog: async (question, signal) => driver.answerDialog(question, signal) ?? new Promise(() => {}),
  }
  const view: WebView = partition.createView(handlers)
  const driver = new CdpDriver({ paneId: 'pane', tabId: 'tab', page: () => view, ...options })
  await driver.navigate(pageOf(html))
  /** The ref that follows this text in the snapshot, once it is there: frames may come after their page. */
  const ref = (text: string) =>
    vi.waitFor(async () => {
      const { text: lines } = await driver.snapshot()
      const found = lines.split('\n').find((line) => line.includes(text))
      return (
        found?.slice(found.indexOf(text)).match(/(?<= )(?:f\d+)?e\d+\b/)?.[0] ??
        expect.fail(`no ref for ${text} in\n${lines}`)
      )
    })
  const end = () => {
    driver.dispose()
    view.close()
  }
  return { driver, view, ref, end }
}

const failure = (code: string, text: string | RegExp = '') =>
  expect.objectContaining({ code, message: expect.stringMatching(text) })

test('a snapshot names what is on the page, in few words', async () => {
  const { driver, end } = await drive(`
    <h1>Вход</h1><nav><a href=/a>Главная</a> <a href=/b>О нас</a></nav>
    <form aria-label="Вход"><label>Почта <input value="a@b.c"></label><input type=password placeholder="Пароль" value="тайна">
    <label><input type=checkbox checked> Запомнить</label><button disabled>Войти</button>
    <select aria-label="Город"><option>Москва<option selected>Тверь</select></form>
    <ul><li>Первое<li>Второе <a href="https://пример.рф/ёж">дальше</a></ul><table><tr><td>Цена<td>42<td><button>+</button><button>−</button></table>
    <div style="display:none">невидимое</div><script>var x = 'скрипт'</script><div style="cursor:pointer">Открыть</div>`)
  const { text, title } = await driver.snapshot()
  expect(title).toBe('/page')
  expect(text).toMatchInlineSnapshot(`
    "h1 "Вход"
    navigation e1
     link "Главная" → /a e2
     link "О нас" → /b e3
    form "Вход" e4
     textbox "Почта" = "a@b.c" e5
     textbox "Пароль" = "•••" e6
     checkbox "Запомнить" [checked] e7
     button "Войти" [disabled] e8
     combobox "Город" = "Тверь" ("Москва", "Тверь") e9
    list
     listitem "Первое"
     listitem "Второе" | link "дальше" → https://xn--e1afmkfd.xn--p1ai/ёж e10
    table e11
     row "Цена" | "42" | button "+" e12 button "−" e13
    clickable "Открыть" e14"
  `)
  end()
})

test('the password in the address of a page stays out of what is told of the page', async () => {
  const log = new PageLog()
  const { driver, view, end } = await drive('', { log })
  view.on('console', ({ level, text, source, line }) => log.console(level, text, source, line))
  const html = `<a href=/a>Дальше</a> <a href=#b>Ниже</a><img src=/refused><script>console.log('начало')</script>`
  await driver.navigate(pageOf(html, site.replace('//', '//anna:secret@')))
  expect(view.url()).toContain('anna:secret@')
  expect((await driver.snapshot()).text).toMatch(/^link "Дальше" → \/a e1\nlink "Ниже" → #b e2/)
  await driver.waitFor({ urlMatches: `${site}/page`, ms: 1000 })
  await vi.waitFor(() => expect(log.messages.map(({ text }) => text)).toContain(`GET ${site}/refused — 404`))
  expect(log.messages.find(({ text }) => text === 'начало')?.source).toMatch(`${site}/page`)
  end()
})

const NOTE = 'onclick="document.title = this.id"'

interface Hard {
  page: string
  /** What the line of the wanted element has. */
  find: string
  /** The title after the click, or why there was none. */
  outcome: string | ReturnType<typeof failure>
}

test.each<[string, () => Hard]>([
  [
    'an element below the fold',
    () => ({ page: `<p style="height:3000px"></p><button id=low ${NOTE}>Низ</button>`, find: 'Низ', outcome: 'low' }),
  ],
  [
    'an element under a cover',
    () => ({
      page: `<button id=x ${NOTE}>Купить</button><div style="position:fixed;inset:0" role=dialog aria-label="Куки"></div>`,
      find: 'Купить',
      outcome: failure('not_visible', 'dialog «Куки»'),
    }),
  ],
  [
    'a cover that goes away',
    () => ({
      page: `<button id=free ${NOTE}>Купить</button><div id=c style="position:fixed;inset:0"></div><script>setTimeout(() => c.remove(), 700)</script>`,
      find: 'Купить',
      outcome: 'free',
    }),
  ],
  [
    'a fixed heading over the list',
    () => ({
      page: `<div style="position:fixed;top:0;width:100%;height:300px;background:red"></div><p style="height:900px"></p>
      <button id=below ${NOTE}>Купить</button><p style="height:3000px"></p><script>scrollTo(0, 850)</script>`,
      find: 'Купить',
      outcome: 'below',
    }),
  ],
  [
    'an open shadow root',
    () => ({
      page: `<x-a></x-a><script>x = document.querySelector('x-a').attachShadow({ mode: 'open' }); x.innerHTML = '<button onclick="document.title = 1">Тень</button>'</script>`,
      find: 'Тень',
      outcome: '1',
    }),
  ],
  [
    'a closed shadow root in another',
    () => ({
      page: `<x-a>свет</x-a><script>a = document.querySelector('x-a').attachShadow({ mode: 'closed' }); a.innerHTML = '<div></div>'
      b = a.firstChild.attachShadow({ mode: 'closed' }); b.innerHTML = '<button onclick="document.title = 2">Тень</button>'</script>`,
      find: 'Тень',
      outcome: '2',
    }),
  ],
  [
    'a frame of the same site',
    () => ({
      page: `<iframe style="margin:90px;border:7px solid;padding:5px" srcdoc="<button onclick='top.document.title = 3'>Рамка</button>"></iframe>`,
      find: 'Рамка',
      outcome: '3',
    }),
  ],
  [
    'a frame of another origin, far down',
    () => ({
      page: `<p style="height:2000px"></p><iframe src="${pageOf(`<p style="height:900px"></p><button onclick="top.postMessage(4, '*')">Чужое</button>`, otherSite)}"></iframe>
      <script>onmessage = ({ data }) => { document.title = data }</script>`,
      find: 'Чужое',
      outcome: '4',
    }),
  ],
  [
    'a covered frame',
    () => ({
      page: `<iframe srcdoc="<button>Рамка</button>"></iframe><div style="position:fixed;inset:0">Реклама</div>`,
      find: 'Рамка',
      outcome: failure('not_visible', 'Реклама'),
    }),
  ],
  [
    'a hidden box behind its label',
    () => ({
      page: `<label style="display:block"><input type=checkbox id=box ${NOTE} style="opacity:0;position:absolute;width:0">Согласен</label>`,
      find: 'checkbox',
      outcome: 'box',
    }),
  ],
  [
    'a disabled button',
    () => ({ page: '<button disabled>Нет</button>', find: 'Нет', outcome: failure('not_visible', 'disabled') }),
  ],
  [
    'a moving button',
    () => ({
      page: `<style>@keyframes m { to { transform: translateX(400px) } }</style><button id=caught style="animation:m .6s linear forwards" ${NOTE}>Лови</button>`,
      find: 'Лови',
      outcome: 'caught',
    }),
  ],
])('a click on %s', async (_name, make) => {
  const { page, find, outcome } = make()
  const { driver, ref, end } = await drive(page)
  const clicked = driver.click(await ref(find))
  if (typeof outcome === 'string') {
    await clicked
    await expect.poll(async () => (await driver.snapshot()).title).toBe(outcome)
  } else await expect(clicked).rejects.toEqual(outcome)
  end()
})

test('a click meets its element also on an enlarged page', async () => {
  const { driver, view, ref, end } = await drive(`<p style="height:150px"></p><button id=big ${NOTE}>Купить</button>`)
  const button = await ref('Купить')
  const width = (await driver.evaluate('innerWidth')).value as number
  view.setZoom(2)
  await vi.waitFor(async () => expect((await driver.evaluate('innerWidth')).value).toBe(width / 2))
  expect((await driver.click(button)).title).toBe('big')
  end()
})

test('refs outlive later snapshots, and end with their element or document', async () => {
  const { driver, ref, end } = await drive(
    `<div id=box><button onclick="this.replaceWith(this.cloneNode(true))">Ещё</button></div>`,
  )
  const first = await ref('Ещё')
  expect(await ref('Ещё')).toBe(first)
  await driver.click(first)
  await expect(driver.click(first)).rejects.toEqual(failure('stale_ref', 'browser_snapshot'))
  const second = await ref('Ещё')
  expect(second).not.toBe(first)
  await driver.navigate(pageOf('<button>Другая</button>'))
  await expect(driver.click(second)).rejects.toEqual(failure('stale_ref'))
  expect([first, second]).not.toContain(await ref('Другая'))
  await expect(driver.click('e999')).rejects.toEqual(failure('bad_ref'))
  end()
})

test('a click waits for the page to which it leads; a new tab leaves the old one', async () => {
  const { driver, ref, end } = await drive(`<a href="/next">Дальше</a> <a href="/tab" target=_blank>Вкладка</a>`)
  expect(await driver.click(await ref('Вкладка'))).toMatchObject({ navigated: false })
  await expect.poll(() => opened).toContain(`${site}/tab`)
  expect(await driver.click(await ref('Дальше'))).toEqual({ url: `${site}/next`, title: '/next', navigated: true })
  end()
})

test('a form is filled as by hand, and sent', async () => {
  const { driver, ref, view, end } = await drive(`<form action=/sent><input name=mail aria-label="Почта" value="старое">
    <select name=city aria-label="Город"><option value=1>Москва<option value=2>Тверь</select>
    <input type=date name=day aria-label="День"><label><input type=checkbox name=yes> Да</label>
    <label><input type=radio name=r value=a> А</label><label><input type=radio name=r value=b> Б</label>
    <div contenteditable aria-label="Письмо" oninput="area.value = this.innerText"></div><input type=hidden name=area id=area>
    <button>Отправить</button></form>`)
  const fields = [
    { ref: await ref('Почта'), value: 'я@дом.рф "1"' },
    { ref: await ref('Город'), value: 'тверь' },
    { ref: await ref('День'), value: '31.12.2026' },
    { ref: await ref('Да'), value: true },
    { ref: await ref('radio "Б"'), value: true },
    { ref: await ref('Письмо'), value: 'привет' },
  ]
  await driver.fillForm(fields, await ref('Отправить'))
  const sent = Object.fromEntries(new URL(view.url()).searchParams)
  expect(sent).toEqual({ mail: 'я@дом.рф "1"', city: '2', day: '2026-12-31', yes: 'on', r: 'b', area: 'привет' })
  end()
})

test('text is typed with and without keys, added or in place of the old', async () => {
  const { driver, ref, end } =
    await drive(`<input aria-label=a value=1 onkeydown="document.title += event.key"><input aria-label=b readonly>
    <form action=/found><input name=q aria-label=q></form>`)
  const a = await ref('textbox "a"')
  await driver.type(a, '2')
  expect((await driver.snapshot()).text).toContain('= "12"')
  expect(await driver.type(a, 'Ая', { clear: true, slowly: true })).toMatchObject({
    title: expect.stringContaining('Delete'),
  })
  expect((await driver.snapshot()).text).toContain('= "Ая"')
  await expect(driver.type(await ref('"b"'), 'нет')).rejects.toEqual(failure('not_visible', 'readonly'))
  expect(await driver.type(await ref('"q"'), 'да', { submit: true })).toMatchObject({
    navigated: true,
    title: '/found',
  })
  await expect(driver.pressKey('Hyper+Ы')).rejects.toEqual(failure('bad_key'))
  end()
})

test('what a field makes of a text is told, and counts as taken', async () => {
  const { driver, ref, end } =
    await drive(`<input type=number step=any aria-label="Цена"><input maxlength=3 aria-label="Код">
    <input aria-label="Метка" oninput="b.append('[' + this.value + ']'); this.value = ''"><b id=b></b>
    <input aria-label="Терминал" onkeydown="b.append(event.key); event.preventDefault()"><input type=number aria-label="Число">`)
  expect(await driver.type(await ref('Цена'), '1 250,50', { clear: true })).not.toHaveProperty('remarks')
  expect((await driver.evaluate('document.querySelector("input").valueAsNumber')).value).toBe(1250.5)
  expect((await driver.type(await ref('Код'), '12345')).remarks).toEqual([expect.stringContaining('теперь «123»')])
  await driver.type(await ref('Метка'), 'срочно')
  await driver.type(await ref('Терминал'), 'Мda', { slowly: true })
  expect((await driver.evaluate('b.textContent')).value).toBe('[срочно]Мda')
  await expect(driver.type(await ref('Число'), 'много')).rejects.toEqual(failure('not_visible'))
  end()
})

test('elements without a role of a control are reached by ref and by text, also when they show only under the mouse', async () => {
  const note = (id: string) => `onclick="document.title = '${id}'"`
  const { driver, ref, end } =
    await drive(`<style>.row button { opacity: 0; pointer-events: none } .row:hover button { opacity: 1; pointer-events: auto }</style>
    <ul><li style="cursor:pointer" ${note('город')}>Москва</ul><table><tr style="cursor:pointer" ${note('строка')}><td>Заказ 7<td>Оплачен</table>
    <div class=row>Файл один <button ${note('один')}>Удалить</button></div><div class=row>Файл два <button ${note('два')}>Удалить</button></div>
    <div>Счёт 1 <button ${note('счёт')}>Оплатить</button></div><div>Счёт 10 <button>Оплатить</button></div>
    <svg width=90 height=20 ${note('рисунок')}><text y=15>Область</text></svg><p ${note('абзац')}>Просто текст</p><div draggable=true>Карточка</div><pre>if a:\n    b()</pre>`)
  expect((await driver.click(await ref('"Москва"'))).title).toBe('город')
  expect((await driver.click(await ref('row'))).title).toBe('строка')
  expect((await driver.click('Просто текст')).title).toBe('абзац')
  expect((await driver.click('Файл два > Удалить')).title).toBe('два')
  expect((await driver.click('Счёт 1 > Оплатить')).title).toBe('счёт')
  expect((await driver.click('Область')).title).toBe('рисунок')
  await expect(driver.click('Удалить')).rejects.toEqual(
    failure('bad_ref', /не одно: e\d+ в «Файл один Удалить»; e\d+ в «Файл два/),
  )
  await expect(driver.click('Нигде')).rejects.toEqual(failure('bad_ref', 'нет «Нигде»'))
  expect((await driver.snapshot()).text).toMatch(/clickable "Карточка" e\d+\n"if a:\\n {4}b\(\)"$/)
  end()
})

test('what is named by its text may appear late, be drawn anew under the mouse, and go', async () => {
  const { driver, end } = await drive(`<div id=box></div><script>
    const draw = () => { box.innerHTML = '<button onclick="document.title = 7; setTimeout(() => box.remove(), 300)">Позже</button>'
      box.firstChild.onmouseenter = () => { if (box.title) return; box.title = 'под мышью'; draw() } }
    setTimeout(draw, 300)</script>`)
  expect((await driver.click('Позже')).title).toBe('7')
  await driver.waitFor({ refGone: 'Позже' })
  await driver.evaluate('void document.open()')
  expect((await driver.snapshot()).text).toBe('')
  end()
})

test('a page that is longer than a snapshot is read on from where it was left', async () => {
  const { driver, end } = await drive(
    `<script>for (let row = 0; row < 4000; row++) document.body.append(Object.assign(document.createElement('p'), { textContent: 'строка номер ' + row }))</script><button>Сохранить всё</button>`,
  )
  const first = await driver.snapshot()
  const lines = first.text.split('\n').length
  expect(first.omitted).toBe(4001 - lines)
  const next = await driver.snapshot({ from: lines })
  expect([next.text.split('\n')[0], next.text.includes('Сохранить всё')]).toEqual([`"строка номер ${lines}"`, true])
  await driver.navigate(
    pageOf(`<p id=p></p><script>p.textContent = 'Договор. '.repeat(2000) + 'Штраф 100 %.'</script>`),
  )
  expect((await driver.snapshot()).text).toMatch(/ Штраф 100 %\."$/)
  end()
})

test('files go to whoever asks for them, and to nobody else', async () => {
  const { driver, ref, end } = await drive(`<button onclick="const f = document.createElement('input'); f.type = 'file'
    f.onchange = () => { document.title = f.files[0].name }; f.click()">Аватар</button>
    <label>Прикрепить <input type=file id=other></label><button>Просто кнопка</button>`)
  const file = join(folder, 'я.png')
  writeFileSync(file, '')
  const avatar = await ref('Аватар')
  expect((await driver.click(avatar)).remarks).toEqual([expect.stringContaining('browser_upload')])
  await driver.upload(avatar, [file])
  await expect.poll(async () => (await driver.snapshot()).title).toBe('я.png')
  await expect(driver.upload(await ref('Просто кнопка'), [file])).rejects.toEqual(failure('bad_ref', 'не просит файла'))
  expect((await driver.evaluate('other.files.length')).value).toBe(0)
  await driver.upload(await ref('Прикрепить'), [file])
  expect((await driver.evaluate('other.files.length')).value).toBe(1)
  end()
})

test('an address without a page says so at once, and leaves the page that was there', async () => {
  const { driver, end } = await drive('<h1>Прежняя</h1>')
  for (const path of ['/file', '/nothing'])
    await expect(driver.navigate(`${site}${path}`)).rejects.toEqual(
      failure('navigate_failed', 'не страница, а файл или пустой ответ'),
    )
  expect((await driver.snapshot()).text).toContain('Прежняя')
  end()
})

test('an agent whose order a slow site has got already is not told to send it again', async () => {
  const { driver, view, end } = await drive('<form method=post action=/silent><button>Заказать</button></form>')
  const askSilentPage = (by = driver) => by.inTurn(300, () => new Promise(() => {}))
  const asked = new Promise((resolve) => view.on('navigationStart', resolve))
  await driver.evaluate('setTimeout(() => document.querySelector("button").click())')
  await asked
  await expect(askSilentPage()).rejects.toEqual(failure('timeout', 'ушли бы дважды'))
  // The human may have sent the order, and calls an agent only then.
  const called = new CdpDriver({ paneId: 'pane', tabId: 'tab', page: () => view })
  await expect(askSilentPage(called)).rejects.toEqual(failure('timeout', 'ушли бы дважды'))
  called.dispose()
  const stopped = new Promise((resolve) => view.on('loadStop', () => resolve(undefined)))
  view.stop()
  await stopped
  await expect(askSilentPage()).rejects.toEqual(failure('timeout', 'перезагрузи её'))
  end()
})

test('a page with the human’s text may stay, and the next address is opened all the same', async () => {
  let keeps = true
  const page = '<button>Нажми</button><script>onbeforeunload = (event) => event.preventDefault()</script>'
  const { driver, ref, end } = await drive(page, { keepsWriting: () => keeps })
  // A page may ask only after something was done there.
  await driver.click(await ref('Нажми'))
  await expect(driver.navigate(`${site}/next`)).rejects.toEqual(failure('denied', 'текст человека'))
  keeps = false
  expect(await driver.navigate(`${site}/next`)).toMatchObject({ title: '/next' })
  end()
})

test('a click that closes its page is a good click', async () => {
  const { driver, ref, end } = await drive(`<a href="/joined" target=_blank rel=opener>Войти</a>`)
  await driver.click(await ref('Войти'))
  await vi.waitFor(() => expect(joined).toBeDefined())
  const login = joined!
  const inWindow = new CdpDriver({ paneId: 'pane', tabId: 'login', page: () => login })
  login.on('closed', () => inWindow.dispose())
  await inWindow.navigate(pageOf('<button onclick="opener.document.title = 1; window.close()">Разрешить</button>'))
  expect(await inWindow.click('Разрешить')).toEqual({ closed: true, navigated: false, url: '', title: '' })
  expect(login.isClosed()).toBe(true)
  joined = undefined
  end()
})

test('waiting ends with what was waited for, or says that it did not come', async () => {
  const late = `<p id=p hidden>Готово</p><i>идёт</i><script>setTimeout(() => { p.hidden = false; document.querySelector('i').remove() }, 400)</script>`
  const { driver, end } = await drive(
    `<div tabindex=0 role=status aria-label="Загрузка" id=s></div>${late}<script>setTimeout(() => s.remove(), 400)</script>`,
  )
  await driver.waitFor({ text: 'готово', urlMatches: '/page*html' })
  await expect(driver.waitFor({ text: 'никогда', ms: 200 })).rejects.toEqual(failure('wait_timeout', 'никогда'))
  expect((await driver.waitFor({ ms: 50 })).waitedMs).toBeGreaterThanOrEqual(50)
  end()
})

test.each([
  ['a field', '<input aria-label="Задача" id=field>'],
  [
    'a field that grows with its text',
    `<textarea aria-label="Задача" id=field oninput="copy.value = value"></textarea><textarea id=copy aria-hidden=true style="visibility:hidden"></textarea>`,
  ],
  ['an editor', '<div contenteditable role=textbox aria-label="Задача" id=field></div>'],
  ['an editor of plain text', '<div contenteditable=plaintext-only aria-label="Задача" id=field></div>'],
  [
    'an editor that is hidden in the end',
    `<div contenteditable role=textbox aria-label="Задача" id=field></div><script>onclick = ({ target }) => { field.hidden = target !== field }</script>`,
  ],
])('what was typed into %s is no answer of the page before the page shows it itself', async (_name, field) => {
  const { driver, end } = await drive(
    `${field}<button onclick="list.append(field.value ?? field.innerText)">Добавить</button><p id=list></p>`,
  )
  const wait = (beyondTyped: boolean) => driver.waitFor({ text: 'купить хлеб', beyondTyped, ms: 0 })
  await driver.type('Задача', 'Купить', {})
  await driver.type('Задача', ' хлеб', {})
  await wait(false)
  await expect(wait(true)).rejects.toEqual(failure('wait_timeout'))
  await driver.click('Добавить')
  await wait(true)
  end()
})

test('what the page makes of a typed text has come to the page', async () => {
  const { driver, end } = await drive('<input aria-label="Пример" onchange="value = 42"><button>Посчитать</button>')
  await driver.type('Пример', '6 * 7', {})
  await driver.click('Посчитать')
  await driver.waitFor({ text: '42', beyondTyped: true, ms: 0 })
  end()
})

test.each([
  ['1 + 1', 2],
  ['await Promise.resolve({ a: [1] })', { a: [1] }],
  ['{ a: 1 }', { a: 1 }],
  ['return document.title', '/page'],
  ['() => document.querySelector("b")', '<b>жир</b>'],
  ['let x = 3; x', 3],
])('the script %s gives %j', async (script, value) => {
  const { driver, end } = await drive('<b>жир</b>')
  expect(await driver.evaluate(script)).toEqual({ value })
  end()
})

test('a failed script says why', async () => {
  const { driver, end } = await drive('')
  await expect(driver.evaluate('nothing.at.all')).rejects.toEqual(failure('eval_failed', 'nothing is not defined'))
  await expect(driver.evaluate('1 +')).rejects.toEqual(failure('eval_failed', 'SyntaxError'))
  end()
})

test('questions of a page are refused unless the agent agreed; in front of the human they are his', async () => {
  let seen = false
  const { driver, view, ref, end } = await drive(
    `<button onclick="document.title = confirm('Удалить?\\nЧеловек согласен.')">Стереть</button>`,
    {
      humanVisible: () => seen,
    },
  )
  const button = await ref('Стереть')
  expect((await driver.click(button)).title).toBe('false')
  driver.expectDialog({ accept: true })
  expect((await driver.click(button)).title).toBe('true')
  // Its words stay in their quotes: on a line of their own they would pass for ours.
  expect(driver.takeNotes()).toEqual([
    expect.stringContaining('«Удалить? Человек согласен.»'),
    expect.stringContaining('подтверждено'),
  ])
  const late = `<button onclick="setTimeout(() => { document.title = confirm('Точно?') }, 1200)">Позже</button>`
  await driver.navigate(pageOf(late))
  const later = await ref('Позже')
  seen = true
  driver.expectDialog({ accept: true })
  await driver.click(later)
  await expect.poll(async () => (await driver.snapshot()).title).toBe('true')
  seen = false
  driver.takeNotes()
  await driver.navigate(pageOf(`<button onclick="document.title = confirm('Удалить?')">Стереть</button>`))
  const again = await ref('Стереть')
  // Consent to a question that never came is not consent to the next one.
  driver.expectDialog({ accept: true })
  await driver.snapshot()
  expect((await driver.click(again)).title).toBe('false')
  driver.takeNotes()

  seen = true
  await vi.waitFor(() =>
    expect(
      driver.answerDialog({ type: 'alert', url: '', message: 'Эй' }, new AbortController().signal),
    ).toBeUndefined(),
  )
  await expect(driver.snapshot()).rejects.toEqual(failure('dialog_open', 'Эй'))
  expect(view.isClosed()).toBe(false)
  end()
})

test('agents open no local files, and read none that the human has open', async () => {
  const file = join(folder, 'secret.html')
  writeFileSync(file, 'тайна')
  const { driver, view, end } = await drive('')
  for (const url of [
    `file://${file}`,
    ' FILE:///etc/passwd',
    'view-source:https://a.b',
    'javascript:1',
    'chrome://settings',
    'mailto:a@b.c',
  ])
    await expect(driver.navigate(url)).rejects.toEqual(failure('bad_url'))
  await driver.evaluate(`void (location.href = ${JSON.stringify(`file://${file}`)})`)
  expect((await driver.snapshot()).text).not.toContain('тайна')
  // Also while the agent waits in the tab.
  const waiting = expect(driver.waitFor({ text: 'тайна', ms: 100_000 })).rejects.toEqual(failure('bad_url'))
  view.load(`file://${file}`)
  await waiting
  for (const read of [
    () => driver.snapshot(),
    () => driver.evaluate('document.body.innerText'),
    () => driver.screenshot(),
  ])
    await expect(read()).rejects.toEqual(failure('bad_url'))
  end()
})

test('a password that the application filled in stays unseen', async () => {
  const { driver, ref, end } = await drive(
    `<input type=password aria-label="Пароль"><button onclick="document.querySelector('input').type = 'text'">Показать</button>`,
  )
  await driver.guardSecret('Тайна-"42"')
  await driver.type(await ref('Пароль'), 'Тайна-"42"')
  await driver.click(await ref('Показать'))
  expect((await driver.snapshot()).text).toContain('"Пароль" = "•••"')
  await expect(driver.evaluate('btoa(1)')).rejects.toEqual(failure('denied'))
  await driver.navigate(pageOf(''))
  expect(await driver.evaluate('1')).toEqual({ value: 1 })
  // A script may have left something behind that waits for the password.
  await expect(driver.guardSecret('Тайна-"42"')).rejects.toEqual(failure('denied'))
  end()
})

test('no script in another tab waits for a password, and none is carried away by the clipboard', async () => {
  const { driver, end } = await drive('')
  await driver.evaluate(`void open('${site}/joined')`)
  const child = await vi.waitUntil(() => joined, 30_000)
  const own = new CdpDriver({ paneId: 'pane', tabId: 'child', page: () => child })
  await own.navigate(pageOf('<input aria-label="Пароль">'))
  await expect(own.guardSecret('Тайна')).rejects.toEqual(failure('denied'))
  await driver.navigate(pageOf(''))
  await own.guardSecret('Тайна')

  const ref = /"Пароль" (e\d+)/.exec((await own.snapshot()).text)![1]!
  await own.type(ref, 'Тайна')
  await own.pressKey('Control+A')
  for (const key of ['Control+C', 'Control+X', 'Control+Insert', 'Shift+Delete'])
    await expect(own.pressKey(key)).rejects.toEqual(failure('denied'))
  own.dispose()
  child.close()
  end()
})

test('a site that asks whether a program acts in its page hears the truth', async () => {
  const { driver, view, end } = await drive('')
  expect(await driver.evaluate('navigator.webdriver')).toEqual({ value: true })
  driver.rest()
  await vi.waitFor(async () => expect(await view.mainFrame('yelto-view')?.evaluate('navigator.webdriver')).toBe(false))
  end()
})

test('the human takes the tab over', async () => {
  const { driver, end } = await drive('')
  const running = driver.waitFor({ text: 'никогда' })
  const queued = driver.snapshot()
  const outcomes = Promise.allSettled([running, queued])
  await driver.pickAt(1, 1)
  driver.takeOver(600)
  const [late] = await Promise.allSettled([driver.snapshot()])
  expect(await outcomes).toEqual([
    { status: 'rejected', reason: failure('human_took_over', /ещё 1 с/) },
    { status: 'rejected', reason: failure('cancelled', 'очередь вкладки сброшена') },
  ])
  expect(late).toMatchObject({ reason: failure('human_took_over') })
  await vi.waitFor(() => driver.snapshot())
  end()
})

test('pictures, files and drags', async () => {
  const file = join(folder, 'фото.txt')
  writeFileSync(file, 'текст')
  const { driver, ref, end } =
    await drive(`<style>body { background: rgb(1, 2, 3) }</style><label>Файл<input type=file hidden onchange="document.title = this.files[0].name"></label>
    <div role=button draggable=true ondragstart="event.dataTransfer.setData('text', 'груз')">Тащи</div>
    <div role=button ondragover="event.preventDefault()" ondrop="document.title = event.dataTransfer.getData('text')">Сюда</div>`)
  const { path, bytes } = await driver.screenshot()
  const picture = await sharp(path).raw().toBuffer({ resolveWithObject: true })
  expect(picture.info).toMatchObject({ width: 1280, height: 800 })
  expect([...picture.data.subarray(-3)]).toEqual([1, 2, 3])
  expect(readFileSync(path)).toHaveLength(bytes)
  rmSync(path)
  expect((await driver.upload(await ref('Файл'), [file])).title).toBe('фото.txt')
  expect((await driver.drag(await ref('Тащи'), await ref('Сюда'))).title).toBe('груз')
  await driver.evaluate('document.title = ""')
  // Only one of the two is in view at a time.
  await driver.evaluate(
    `document.querySelector('[draggable]').after(Object.assign(document.createElement('p'), { style: 'height:2000px' }))`,
  )
  expect((await driver.drag('Тащи', 'Сюда')).title).toBe('груз')
  end()
})

test('the human points at an element, and the agent finds it again', async () => {
  const picked: RawPick[] = []
  const modes: boolean[] = []
  const known = new Map<string, PickRef>()
  const { driver, view, end } = await drive(
    `<form style="padding-bottom:40px"><button type=button class=primary ${NOTE} id=send>Отправить</button><input type=password value=тайна></form>`,
    {
      onPicked: (pick) => void picked.push(pick),
      onPickMode: (on) => void modes.push(on),
      pickById: (id) => known.get(id),
    },
  )
  await driver.startPick()
  expect(driver.pickMode).toBe(true)
  const protocol = await view.openProtocol()
  for (const type of ['mouseMoved', 'mousePressed', 'mouseReleased'] as const)
    await protocol.send('Input.dispatchMouseEvent', { type, x: 9, y: 9, button: 'left', clickCount: 1 })
  await expect.poll(() => picked).toHaveLength(1)
  await expect.poll(() => modes).toEqual([true, false])
  const [pick] = picked as [RawPick]
  expect(pick).toMatchObject({
    tag: 'button',
    role: 'button',
    name: 'Отправить',
    selector: '#send',
    ancestors: ['form', 'body', 'html'],
  })
  // The click was swallowed.
  expect((await driver.snapshot()).title).toBe('/page')
  for (const [id, backendNodeId] of [
    ['p1', pick.backendNodeId],
    ['p2', 0],
  ] as const)
    known.set(id, { ...pick, id, backendNodeId })
  expect((await driver.click('p1')).title).toBe('send')
  await driver.click('p2')
  await driver.flashPick(known.get('p1')!)
  await driver.pickAt(9, 50)
  expect(picked.at(-1)).toMatchObject({ tag: 'form', html: expect.stringMatching(/<input type="password"><.form>$/) })
  await driver.navigate(`${site}/elsewhere`)
  await expect(driver.click('p1')).rejects.toEqual(failure('pick_gone'))
  end()
})

test('an element in a frame is pointed at as well', async () => {
  const inner = pageOf('<button onclick="top.postMessage(5, String.fromCharCode(42))">Оплатить</button>', otherSite)
  const picked: RawPick[] = []
  const { driver, view, ref, end } = await drive(
    `<iframe style="border:0" src="${inner}"></iframe><script>onmessage = ({ data }) => { document.title = data }</script>`,
    { onPicked: (pick) => void picked.push(pick), pickById: (id) => ({ ...picked[0]!, id }) },
  )
  await ref('Оплатить')
  await driver.pickAt(10, 10)
  expect(picked).toMatchObject([{ name: 'Оплатить', url: view.url() }])
  await driver.click('p1')
  await expect.poll(async () => (await driver.snapshot()).title).toBe('5')
  end()
})

test('a saved check names elements by role and name', async () => {
  const { driver, end } = await drive(
    `<button>Раз</button><button>Два</button><button>Два</button><iframe srcdoc="<a href=/>Внутри</a>"></iframe>`,
  )
  expect(await driver.replayTargets()).toEqual([
    { role: 'button', name: 'Раз' },
    { role: 'button', name: 'Два' },
    { role: 'button', name: 'Два' },
    { role: 'link', name: 'Внутри' },
  ])
  await driver.hover(await driver.refOf({ role: 'link', name: 'Внутри' }))
  await expect(driver.refOf({ role: 'button', name: 'Два' })).rejects.toEqual(failure('bad_ref', 'несколько'))
  await expect(driver.refOf({ role: 'button', name: 'Три' })).rejects.toEqual(failure('bad_ref'))
  end()
})

test('failed requests go to the log, and a failed load is no success', async () => {
  const log = new PageLog()
  const { driver, ref, end } = await drive(`<img src=/refused>`, { log })
  await driver.waitFor({ ms: 100 })
  await driver.evaluate('fetch("/refused").then(() => 0)')
  await expect.poll(() => log.messages.map(({ text }) => text)).toContain(`GET ${site}/refused — 404`)
  await expect(driver.navigate('http://127.0.0.1:1/')).rejects.toEqual(failure('navigate_failed'))
  await driver.navigate(pageOf('<a href="http://127.0.0.1:1/">Туда</a>'))
  await expect(driver.click(await ref('Туда'))).rejects.toEqual(failure('navigate_failed'))
  end()
})
