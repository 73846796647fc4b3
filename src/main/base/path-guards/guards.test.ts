import { readdirSync, renameSync, symlinkSync } from 'node:fs'
import { expect, test } from 'vitest'
import { assertPlainPath, resolveInside, resolveInsideAny } from './guards.ts'
import { holdInside } from './held.ts'
import { folderWith } from './testing.ts'

function project() {
  const at = folderWith({ 'aux/app/src/a.ts': '', 'aux/app2/secret': '' })
  const links = { in: 'src', out: '../app2', nowhere: '../app2/new', circle: 'circle' }
  for (const [name, target] of Object.entries(links)) symlinkSync(target, at(`aux/app/${name}`))
  return { at, root: at('aux/app') }
}

test.each([
  ['', ''],
  ['src\\a.ts', '/src/a.ts'],
  ['in/a.ts', '/src/a.ts'],
  ['in/new/b.ts', '/src/new/b.ts'],
  ['../app/console/com10', '/console/com10'],
  ['circle', '/circle'],
])('"%s" stays inside', async (path, real) => {
  const { root } = project()
  expect(await resolveInside(root, path)).toBe(root + real)
})

test.each([
  ['src/../../app2', 'outside'],
  ['/etc', 'outside'],
  ['out/secret', 'outside'],
  ['out/new/deep', 'outside'],
  ['nowhere', 'outside'],
  ['a\0b', 'nul'],
  ['/\\server', 'unc'],
  ['src/Aux.txt', 'reserved'],
  ['com1./x', 'reserved'],
])('"%s" is refused as %s', async (path, code) => {
  await expect(resolveInside(project().root, path)).rejects.toMatchObject({ name: 'PathGuardError', code })
})

test('of several roots the first that accepts wins, and else the last refusal tells why', async () => {
  const { at, root } = project()
  expect(await resolveInsideAny([at('gone'), root, at('aux/app2')], at('aux/app2/secret'))).toBe(at('aux/app2/secret'))
  await expect(resolveInsideAny([root, at('gone')], '/etc')).rejects.toThrow('папка не существует')
  await expect(resolveInsideAny([root], '', { allowRoot: false })).rejects.toMatchObject({ code: 'outside' })
  await expect(resolveInsideAny([], 'a')).rejects.toThrow('ни одна из разрешённых')
})

test('a plain path keeps the blanks of its name', () => {
  expect(assertPlainPath('/a/b/../c ')).toBe('/a/c ')
  expect(() => assertPlainPath('\\\\server\\share')).toThrow('сетевые пути')
})

test.runIf(process.platform === 'linux')('a link that is swapped in after the test leads nobody out', async () => {
  const { root } = project()
  const folder = await resolveInside(root, 'src')
  const names = await holdInside(root, folder, 'folder', async (_, held) => {
    renameSync(folder, `${folder}-old`)
    symlinkSync('../app2', folder)
    return readdirSync(held)
  })
  expect(names).toEqual(['a.ts'])
  await expect(holdInside(root, folder, 'folder', async () => {})).rejects.toMatchObject({ code: 'outside' })
  await expect(holdInside(root, `${folder}/secret`, 'file', async () => {})).rejects.toMatchObject({ code: 'outside' })
})
