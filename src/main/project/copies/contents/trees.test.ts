import { renameSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { pretendWindows } from '../../../../../tests/as-windows.ts'
import { copyFiles } from './plain-files.ts'
import { bringTrees } from './trees.ts'

vi.mock('node:fs', { spy: true })

test('packages that a program has in use under Windows are brought once it has ended', async () => {
  const { path, read, write } = testRepo()
  write({ 'shop/node_modules/dep/a.js': 'new', 'copy/node_modules/dep/a.js': 'old' })
  const job = { repo: path('shop'), copy: path('copy'), trees: [{ path: 'node_modules', kind: 'packages' as const }] }
  pretendWindows()
  vi.mocked(renameSync).mockImplementationOnce(() => {
    throw Object.assign(new Error('held'), { code: 'EPERM', syscall: 'rename' })
  })
  expect(await bringTrees(job, copyFiles)).toEqual({ brought: [], leftOut: [] })
  expect(read('copy/node_modules/dep/a.js')).toBe('old')
  expect((await bringTrees(job, copyFiles)).brought).toHaveLength(1)
  expect(read('copy/node_modules/dep/a.js')).toBe('new')
})
