import { expect, test, vi } from 'vitest'
import { folderAt, type TestFolder } from '#main/base/git/testing'
import { sha256 } from '#shared/platform'
import { openProject, startCopies } from './testing.ts'

const ANSWERS = '.local/share/direnv'
/** The files of direnv 2.32 to 2.37, in the home folder. */
const allowed = (folder: TestFolder, name = '.envrc') =>
  `${ANSWERS}/allow/${sha256(`${folder.path(name)}\n${folder.read(name)}`)}`
const denied = (folder: TestFolder) => `${ANSWERS}/deny/${sha256(`${folder.path('.envrc')}\n`)}`

test('direnv loads in a copy what the user has allowed in the project, and nothing that an agent has changed', async () => {
  vi.stubEnv('XDG_DATA_HOME', undefined)
  const { main, app } = await openProject({ '.gitignore': '/.envrc\n', 'web/.envrc': 'export A=1\n' })
  const home = folderAt(main.home)
  main.write({ '.envrc': `export KUBECONFIG=${main.root}/kube\n` })
  const copy = await app.launch('pane-a')
  expect([copy.read('.envrc'), home.has(ANSWERS)]).toEqual([`export KUBECONFIG=${copy.root}/kube\n`, false])

  home.write({ [allowed(main, 'web/.envrc')]: '' })
  await app.launch('pane-a')
  expect(home.has(allowed(copy))).toBe(false)
  home.write({ [allowed(main)]: '' })
  await app.launch('pane-a')
  expect(home.read(allowed(copy))).toBe(copy.path('.envrc'))
  home.write({ [denied(main)]: '' })
  await app.launch('pane-a')
  expect(home.has(allowed(copy))).toBe(false)
  // By the user himself, in the copy.
  home.write({ [allowed(copy)]: `${copy.path('.envrc')}\n` })
  await app.launch('pane-a')
  expect(home.has(allowed(copy))).toBe(true)

  const inFolder = await startCopies(main.path('web'), ['pane-c'])
  const web = await inFolder.launch('pane-c')
  expect(home.has(allowed(web))).toBe(true)
  web.write({ '.envrc': 'export A=2\n' })
  await inFolder.launch('pane-c')
  expect(home.has(allowed(web))).toBe(false)
})
