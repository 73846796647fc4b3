import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { folderAt, testRepo } from '#main/base/git/testing'
import { removeBuildsOfXcode } from './xcode.ts'

test('what Xcode has built in a copy goes once the copy is gone, and nothing else of it', async () => {
  const main = testRepo({ 'a.txt': '' })
  const home = folderAt(main.home)
  const copies = `${main.root}&co-worktrees`
  const id = '0123456789ab'
  folderAt(copies).write({ [`p-${id}/a.txt`]: '' })
  const builtFor = {
    pane: `${copies}/p-${id}`,
    'closed-pane': `${copies}/p-ba9876543210`,
    task: `${copies}/t-${id}/ios`,
    check: `${copies}/check-${id}`,
    role: `${main.root}-2-worktrees/t-${id}-worktrees/t-ba9876543210`,
    own: `${copies}/feature`,
    project: `${main.root}/gone`,
    unplugged: `/Volumes/none/app-worktrees/p-${id}`,
  }
  const builds = 'Library/Developer/Xcode/DerivedData'
  for (const [name, folder] of Object.entries(builtFor)) {
    const path = `${folder}/App.xcworkspace`.replaceAll('&', '&amp;')
    const info = `<dict>\n\t<key>WorkspacePath</key>\n\t<string>${path}</string>\n</dict>`
    home.write({ [`${builds}/${name}/info.plist`]: info, [`${builds}/${name}/Build/App.o`]: '' })
  }
  const ofPackage = `<key>WorkspacePath</key><string>${main.root}-worktrees/p-${id}</string>`
  home.write({ [`${builds}/package/info.plist`]: ofPackage })
  home.write({ [`${builds}/ModuleCache.noindex/a.pcm`]: '', [`${builds}/.DS_Store`]: '' })
  await removeBuildsOfXcode()
  const kept = ['.DS_Store', 'ModuleCache.noindex', 'own', 'pane', 'project', 'unplugged']
  expect(readdirSync(home.path(builds)).sort()).toEqual(kept)
})
