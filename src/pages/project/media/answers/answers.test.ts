// @vitest-environment happy-dom

import { beforeEach, expect, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import { shownCandidates } from './candidates.ts'
import { initAgentMedia } from './watcher.ts'

const files = new Map<string, number>()
const showMedia = { files: vi.fn(), page: vi.fn() }
let main: FakeBridge

beforeEach(() => {
  files.clear()
  vi.clearAllMocks()
  location.hash = ''
  main = fakeBridge({
    platform: 'linux',
    pathResolve: async (text: string, folder: string) => {
      const path = text.startsWith('/') ? text : `${folder}/${text}`
      return { exists: files.has(path), isDir: false, path, mtimeMs: files.get(path) }
    },
  })
  const panes = [{ id: 'p', title: 'p', agent: 'claude' }]
  const workspace = { id: 'w', name: 'w', root: '/w', layout: null, createdAt: 1, updatedAt: 1, panes }
  useStore.setState({ loaded: true, workspaces: [workspace as Workspace], activeWorkspaceId: 'w' })
})

const answer = (id: string, text: string, agent: 'claude' | 'generic' = 'claude') =>
  main.emit('onAgentStatus', {
    paneId: 'p',
    status: 'idle',
    event: 'AgentTurnComplete',
    ts: 1,
    completion: { id, text, agent },
  })
const paths = () => showMedia.files.mock.calls.map(([, items]) => items.map(({ path }: { path: string }) => path))

test.each([
  ['Готово: out/cat.png.', [['media', 'out/cat.png']]],
  [
    'Смотри /w/My Pics/a.png',
    [
      ['media', '/w/My Pics/a.png'],
      ['media', 'Pics/a.png'],
    ],
  ],
  ['out/my%20cat.png', [['media', 'out/my cat.png', 'out/my%20cat.png']]],
  ['site/index.html и ~/site/index.html', [['page', '~/site/index.html']]],
  ['report.pdf, notes.md, https://a.b/c.png', []],
])('what "%s" may want to show', (text, wanted) => {
  expect(shownCandidates(text).map(({ kind, variants }) => [kind, ...variants])).toEqual(wanted)
})

test('each version of a file is shown once, beside the agent that named it', async () => {
  files.set('/w/cat.png', 1).set('/w/site.html', 1)
  const end = initAgentMedia(showMedia)()
  answer('1', 'cat.png, gone.png и /w/site.html')
  await vi.waitFor(() => expect(paths()).toEqual([['/w/cat.png']]))
  expect(showMedia.files).toHaveBeenCalledWith('w', expect.anything(), { nextTo: 'p' })
  expect(showMedia.page.mock.calls).toEqual([['file:///w/site.html', { paneId: 'p', workspaceId: 'w' }]])

  answer('1', 'cat.png')
  answer('2', 'cat.png')
  answer('3', 'cat.png', 'generic')
  files.set('/w/dog.mp4', 1)
  main.emit('onAgentQuestion', { paneId: 'p', id: '4', text: 'Оставить dog.mp4?' })
  await vi.waitFor(() => expect(paths()).toEqual([['/w/cat.png'], ['/w/dog.mp4']]))
  files.set('/w/cat.png', 2)
  answer('5', 'cat.png')
  await vi.waitFor(() => expect(paths()).toHaveLength(3))
  end()
})

test('who switched it off sees nothing, not even what is being looked up', async () => {
  files.set('/w/fox.png', 1)
  const end = initAgentMedia(showMedia)()
  answer('6', 'fox.png')
  const { settings } = useSettingsStore.getState()
  useSettingsStore.setState({ settings: { ...settings, autoShowAgentMedia: false } })
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(showMedia.files).not.toHaveBeenCalled()
  useSettingsStore.setState({ settings })
  end()
})
