import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { BrowserRunRequest } from '#shared/browser'

const PAGE = `<!doctype html>
<html lang="ru">
<meta charset="utf-8">
<title>Экскурсия — демо быстрого браузера</title>
<style>
  body { max-width: 480px; margin: 48px auto; font: 16px/1.5 system-ui, sans-serif; }
  form { display: grid; gap: 16px; }
  form[hidden] { display: none; }
  label { display: grid; gap: 4px; }
  input, button { padding: 8px 12px; font: inherit; }
  output { display: block; margin-top: 24px; font-weight: 600; }
</style>
<h1>Экскурсия по старому городу</h1>
<p>Каждую субботу в 12:00, бесплатно.</p>
<button id="open">Записаться</button>
<form id="form" hidden>
  <label>Имя <input name="name" required></label>
  <label>Город <input name="city" required></label>
  <button>Отправить</button>
</form>
<output id="result"></output>
<script>
  const form = document.getElementById('form')
  document.getElementById('open').onclick = ({ target }) => {
    target.hidden = true
    form.hidden = false
  }
  form.onsubmit = (event) => {
    event.preventDefault()
    form.hidden = true
    document.getElementById('result').textContent = 'Вы записаны: ' + form.name.value + ', ' + form.city.value
  }
</script>
</html>`

export const BROWSER_RUN_DEMO_TASK: BrowserRunRequest = {
  goal: 'Запиши меня на экскурсию',
  steps: ['Нажми «Записаться»', 'Заполни имя', 'Заполни город', 'Нажми «Отправить»'],
  inputs: { Имя: 'Мирон', Город: 'Казань' },
  expectedText: 'Вы записаны: Мирон, Казань',
  maxSteps: 6,
}

/** A page on this computer on which everybody can try a run. */
export function createDemo() {
  let opening: Promise<{ server: Server; url: string }> | undefined

  async function open() {
    const server = createServer((_request, response) => {
      response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(PAGE)
    })
    await once(server.listen(0, '127.0.0.1'), 'listening')
    server.unref()
    return { server, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/` }
  }

  return {
    async url(): Promise<string> {
      opening ??= open()
      return (await opening).url
    },
    async close(): Promise<void> {
      const { server } = (await opening) ?? {}
      server?.close()
      server?.closeAllConnections()
    },
  }
}
