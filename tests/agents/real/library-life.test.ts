// What the library and extensions give to new sessions, as the programs' own requests to their models tell.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:net'
import { resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { folderAt, initRepo } from '#main/base/git/testing'
import { until } from '../../journeys/support/application.ts'
import { answerBox } from '../../journeys/support/dialogs.ts'
import { installExtension, manage, NOTES } from '../../journeys/support/extensions.ts'
import { startKeyring } from '../../journeys/support/keyring.ts'
import { savedState, workspace } from '../../journeys/support/terminal.ts'
import { createRealUser } from './application.ts'

const { user, prepare } = createRealUser()

const SERVER = `${process.execPath} ${resolve('node_modules/@modelcontextprotocol/server-everything/dist/index.js')} stdio`

/** By what a request of the program shows that it has them. */
const SIGNS = {
  server: /mcp__everything/,
  'server of the project': /mcp__near/,
  skill: /own-everywhere/,
  'skill of the project': /own-near/,
  tools: /mcp__yelto_extensions|ext_[\da-f]{16}__/,
}
const EVERYWHERE = ['server', 'skill']
const EVERYTHING = [...Object.keys(SIGNS), 'model', 'way out']

/** An extension that offers a model service and a way into the network. */
function writeGate(version: string, origin: string, codexUrl: string, proxy: Server) {
  const grants = ['credentials', 'http', 'aiProviders', 'networkProviders']
  const network = [{ origin, methods: ['POST'], local: true }]
  const about = { id: 'example.gate', name: 'Ворота', version, publisher: 'Пример', description: '' }
  const engines = { yelto: '^2.0.0' }
  const manifest = { manifestVersion: 1, ...about, engines, main: 'main.js', pages: [], permissions: grants, network }
  user.write('gate/yelto-plugin.json', manifest)
  const service = { credentialId: 'key', models: [{ id: 'example-1', title: 'Первая' }] }
  const providers = [
    { ...service, id: 'claude', title: 'К', baseUrl: origin, protocols: ['anthropic-messages'] },
    { ...service, id: 'codex', title: 'О', baseUrl: codexUrl, protocols: ['openai-responses'] },
  ]
  const address = proxy.address()
  const port = typeof address === 'object' ? address?.port : undefined
  const vpn = { id: 'vpn', title: 'VPN', config: `http://127.0.0.1:${port}` }
  const main = `export async function activate({ aiProviders, networkProviders }) {
    for (const provider of ${JSON.stringify(providers)}) await aiProviders.register(provider)
    await networkProviders.register(${JSON.stringify(vpn)})
  }`
  writeFileSync(user.path('gate/main.js'), main)
  return { id: about.id, grants, folder: user.path('gate') }
}

/** The proxy in the environment of the program that runs in the pane. */
function proxyOf(paneId: string): string {
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    try {
      const env = readFileSync(`/proc/${pid}/environ`, 'latin1').split('\0')
      const isProgram = /claude|codex/.test(readFileSync(`/proc/${pid}/cmdline`, 'latin1').split('\0', 1)[0] ?? '')
      if (isProgram && env.includes(`YELTO_PANE_ID=${paneId}`)) {
        return env.find((line) => line.startsWith('HTTPS_PROXY=')) ?? ''
      }
    } catch {} // it has ended, or belongs to somebody else
  }
  return ''
}

test('new sessions have what was chosen, also after a restart, and none starts without it after an update', async () => {
  const { model, main, start } = await prepare()
  const other = initRepo(user.path('other'), { 'b.txt': '' })
  user.write(
    '.config/YeltoCode/state.json',
    savedState(workspace('w1', main.root, []), workspace('w2', other.root, [])),
  )
  // The user has named homes of his own to both programs.
  const homes = folderAt(user.path('homes'))
  const [config, trusted] = [user.read('.claude.json'), { hasTrustDialogAccepted: true }]
  config.projects[other.root] = trusted
  homes.write({
    'claude/.claude.json': JSON.stringify(config),
    'codex/config.toml': `${readFileSync(user.path('.codex/config.toml'), 'utf8')}projects."${other.root}".trust_level = "trusted"\n`,
  })
  const keyring = await startKeyring()
  const proxy = createServer((socket) => socket.on('error', () => {})).listen(0, '127.0.0.1')
  await until('the proxy', () => proxy.listening)
  onTestFinished(async () => {
    proxy.close()
    await keyring.close()
  })
  const env = { ...keyring.env, CLAUDE_CONFIG_DIR: homes.path('claude'), CODEX_HOME: homes.path('codex') }

  let page: Page
  let prompts = 0
  /** What a new session has. Servers come up behind its first prompt. */
  async function given(agent: string, workspaceId: string, wanted: readonly string[]) {
    const mark = `метка${++prompts}`
    const { paneId } = (await user.call('POST', '/panes', { agent, workspaceId })).value
    const seen = () => {
      const bodies = model.bodies.filter((body) => body.includes(mark))
      const found = Object.entries(SIGNS).flatMap(([name, sign]) =>
        bodies.some((body) => sign.test(body)) ? name : [],
      )
      if (model.requests.some((request) => request.model === 'example-1' && request.prompts.join().includes(mark))) {
        found.push('model')
      }
      // Else it is the one that the application was started with.
      if (/:2\d{4}$/.test(proxyOf(paneId))) found.push('way out')
      return found
    }
    for (let turn = 0; turn < 5 && seen().length < wanted.length; turn++) {
      const text = `ответь ${mark}-${turn}`
      const { ok } = (await user.call('POST', '/panes/submit', { paneId, text, waitReady: true })).value
      if (!ok) break
      await until(text, () => model.bodies.some((body) => body.includes(`${mark}-${turn}`)), 60_000)
    }
    const found = seen()
    await user.call('POST', '/panes/close', { paneId })
    await until('its end', async () => !(await page.evaluate((id) => yelto.ptyHas(id), paneId)), 60_000)
    return found
  }
  async function expectGiven(workspaceId: string, wanted: readonly string[]) {
    // Codex has no servers of a project.
    const ofCodex = wanted.filter((name) => name !== 'server of the project')
    const sessions = [given('claude', workspaceId, wanted), given('codex', workspaceId, ofCodex)]
    expect(await Promise.all(sessions)).toEqual([wanted, ofCodex])
  }

  page = await start(env)
  const application = { page, pageWith: user.pageWith }
  await page.evaluate(
    async ([command, root]) => {
      const key = 'paste:0'
      await yelto.libraryImportParse(`claude mcp add near -- ${command}`)
      await yelto.libraryImportApply({ key, targets: ['claude'], scope: 'project', cwd: root })
      await yelto.libraryImportParse(`claude mcp add everything -- ${command}`)
      await yelto.libraryImportApply({ key, targets: ['claude', 'codex'] })
      const skill = { description: 'Когда просят', instructions: 'Раз', alsoCodex: true, root }
      await yelto.skillsCreate({ ...skill, slug: 'own-everywhere', scope: 'user' })
      await yelto.skillsCreate({ ...skill, slug: 'own-near', scope: 'workspace' })
    },
    [SERVER, main.root] as const,
  )
  const { origin } = new URL(model.url)
  const gate = writeGate('1.0.0', origin, model.url, proxy)
  await installExtension(application, NOTES, main.root)
  await installExtension(application, gate, main.root)
  const { id } = gate
  expect(await manage(page, 'credential', { id, key: 'key', origin, secret: 'tok-123456' })).toBe('')
  const choose = async (choice: (engine: string) => object) => {
    for (const engine of ['claude', 'codex']) {
      const selection = { engine, ...choice(engine) }
      expect(await manage(page, 'selection', { id, root: main.root, selection })).toBe('')
    }
  }
  await choose((engine) => ({ ai: `${id}/${engine}`, network: `${id}/vpn`, model: 'example-1' }))
  await expectGiven('w1', EVERYTHING)
  await expectGiven('w2', EVERYWHERE)

  await user.quit()
  page = await start(env)
  const list = await page.evaluate(() => yelto.extensionsControl('list', { providers: true }))
  expect(list?.providers?.map(({ key }) => key)).toEqual([`${id}/claude`, `${id}/codex`])
  await expectGiven('w1', EVERYTHING)

  writeGate('2.0.0', origin, model.url, proxy)
  const updated = manage(page, 'reload', { id })
  await answerBox({ pageWith: user.pageWith }, 'Разрешить')
  expect(await updated).toBe('')
  // It has lost its rights, and nobody falls back to another account by himself.
  expect(await Promise.all(['claude', 'codex'].map((agent) => given(agent, 'w1', EVERYTHING)))).toEqual([[], []])
  await choose(() => ({}))
  await expectGiven('w1', Object.keys(SIGNS))
})
