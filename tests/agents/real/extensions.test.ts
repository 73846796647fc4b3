// Real agent programs with what extensions give them, each in its own copy of the project.
import { writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { until } from '../../journeys/support/application.ts'
import { answerBox } from '../../journeys/support/dialogs.ts'
import { installExtension, manage, NOTES } from '../../journeys/support/extensions.ts'
import { createRealUser, givePrompt } from './application.ts'

const { user, prepare } = createRealUser()

async function say(agent: string, text: string) {
  const { paneId } = (await user.call('POST', '/panes', { agent, workspaceId: 'w1' })).value
  await givePrompt(user, paneId, text)
}

test.each(['claude', 'codex'])('%s writes a note when the user allows it', async (agent) => {
  const { model, main, start } = await prepare()
  // The programs themselves ask as well, unless the user has answered that beforehand.
  user.write('.claude/settings.json', { permissions: { allow: ['mcp__yelto_extensions'] } })
  const settings = '.config/YeltoCode/settings.json'
  user.write(settings, { ...user.read(settings), codexCmd: 'codex --dangerously-bypass-approvals-and-sandbox' })
  const application = { page: await start(), pageWith: user.pageWith }
  await installExtension(application, NOTES, main.root)

  const note = (text: string) => `вызови ${NOTES.tool} ${JSON.stringify({ text })}`
  await say(agent, [note('Первая'), note('Вторая'), 'ответь готово'].join('; '))
  expect(await answerBox(application, 'Разрешить')).toContain('"text": "Первая"')
  expect(await answerBox(application, 'Отмена')).toContain('"text": "Вторая"')
  const told = (answer: string) =>
    until(answer, () => model.bodies.at(-1)?.replaceAll('\\', '').includes(answer), 60_000)
  await told('{"notes":1}')
  await told('Действие отменено пользователем')
})

/** An extension that offers the models of a service. */
function writeModels(baseUrl: string) {
  const id = 'example.models'
  const grants = ['credentials', 'http', 'aiProviders']
  user.write('models/yelto-plugin.json', {
    manifestVersion: 1,
    id,
    name: 'Модели',
    version: '1.0.0',
    publisher: 'Пример',
    description: '',
    engines: { yelto: '^2.0.0' },
    main: 'main.js',
    pages: [],
    permissions: grants,
    network: [{ origin: new URL(baseUrl).origin, methods: ['POST'], local: true }],
  })
  const provider = {
    id: 'ai',
    title: 'Модели',
    credentialId: 'key',
    baseUrl,
    protocols: ['anthropic-messages', 'openai-responses'],
    models: [{ id: 'example-1', title: 'Первая' }],
  }
  const main = `export const activate = ({ aiProviders }) => aiProviders.register(${JSON.stringify(provider)})`
  writeFileSync(user.path('models/main.js'), main)
  return { id, grants, folder: user.path('models') }
}

test.each(['claude', 'codex'])(
  '%s works with the model of an extension, and nobody asks about its key',
  async (agent) => {
    const { model, main, start } = await prepare()
    const { origin } = new URL(model.url)
    const models = writeModels(agent === 'claude' ? origin : model.url)
    const page = await start({ ANTHROPIC_BASE_URL: 'http://127.0.0.1:9', ANTHROPIC_API_KEY: '' })
    await installExtension({ page, pageWith: user.pageWith }, models, main.root)
    const { id } = models
    expect(await manage(page, 'credential', { id, key: 'key', origin, secret: 'tok-123456' })).toBe('')
    const selection = { engine: agent, ai: `${id}/ai`, model: 'example-1' }
    expect(await manage(page, 'selection', { id, root: main.root, selection })).toBe('')

    await say(agent, 'ответь раз')
    await until('the prompt', () => model.requests.some((request) => request.model === 'example-1'), 60_000)
  },
)
