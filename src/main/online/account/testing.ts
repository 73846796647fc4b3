import { createServer } from 'node:http'
import { closeServer, listenOn } from '#main/base/http/testing'

type Answer = object | string

/** Plays the web API and the site of the online account. The test changes `answers` and reads what was asked. */
export async function startAccountService() {
  const asked: { action: string; body: Record<string, unknown> }[] = []
  /** Forms, cookies and addresses that the site's pages saw. */
  const pages: { path: string; form: string; cookie: string }[] = []
  const answers: Record<string, Answer> = {
    login: { success: true, token: 'secret-token', email: 'user@example.com', display_name: 'Анна' },
    desktop_portal: { success: true, ticket: 'a1'.repeat(32) },
  }
  const server = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://service')
    const body = (await request.setEncoding('utf8').toArray()).join('')
    const action = searchParams.get('action')
    if (action) {
      asked.push({ action, body: JSON.parse(body) })
      const answer = answers[action] ?? { success: false, error: 'Нет' }
      return response
        .writeHead(answers[action] ? 200 : 401)
        .end(typeof answer === 'string' ? answer : JSON.stringify(answer))
    }
    pages.push({ path: pathname, form: body, cookie: request.headers.cookie ?? '' })
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', 'set-cookie': 'signed=in; Path=/' })
    response.end(`<title>Кабинет</title>
      <a href="data:text/plain,100" download="receipt.txt" autofocus onfocus="document.title += ': чек'">Чек</a>`)
  })
  const url = `http://127.0.0.1:${await listenOn(server)}`
  return { url, asked, answers, pages, close: () => closeServer(server) }
}
