import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { HANDOFF_MARKER, renderTranscriptMd } from '#shared/programs/canon'
import { genericAdapter } from './generic.ts'
import { conversationOf, createStore, said } from './testing.ts'

const SESSION = conversationOf(Array.from({ length: 50 }, (_, at) => said('user', `${at} ${'слово '.repeat(100)}`)))

function project(cmd: string) {
  const { home, put } = createStore()
  const ctx = { home, cwd: home, env: {}, cmd }
  const write = (conversationId = 'c_1') =>
    genericAdapter.write({ session: { ...SESSION, conversationId }, ctx, mode: 'create', appendFrom: 0 })
  return { ctx, put, write, folder: join(home, '.yelto', 'handoff') }
}

it('writes the conversation beside the project, out of git, and gives a short prompt that names the file', async () => {
  const { ctx, put, write, folder } = project(' aider ')
  const { path = '', patch } = await write()
  expect(readFileSync(join(folder, 'c_1.md'), 'utf8')).toBe(renderTranscriptMd(SESSION))
  expect(readFileSync(join(folder, '.gitignore'), 'utf8')).toMatch(/^#.+\n\*\n$/)
  const seed = patch?.seedPrompt ?? ''
  expect([seed.startsWith(HANDOFF_MARKER), seed.length <= 6000, seed.includes(`"${path}"`)]).toEqual([true, true, true])
  expect(genericAdapter.resumeSpec('c_1', ctx)).toEqual({
    agent: 'custom',
    resume: false,
    customCommand: 'aider',
    seedPrompt: seed,
  })

  const own = put('.yelto/handoff/.gitignore', 'моё')
  await write('../..')
  expect([readdirSync(folder).sort(), readFileSync(own, 'utf8')]).toEqual([
    ['.gitignore', 'c_1.md', 'conversation.md'],
    'моё',
  ])
})

it('points at the file of an earlier run, and never gives a prompt to a bare shell', async () => {
  const { ctx, put, write } = project(' ')
  expect((await genericAdapter.probe(ctx)).available).toBe(false)
  expect((await write()).patch).toEqual({ agent: 'custom', resume: false })
  const path = put('.yelto/handoff/c_old.md', '')
  expect(genericAdapter.resumeSpec('c_old', ctx).seedPrompt).toBeUndefined()
  expect(genericAdapter.resumeSpec('c_old', { ...ctx, cmd: 'aider' }).seedPrompt).toContain(
    `прочитай файл "${path}" целиком`,
  )
  expect(genericAdapter.resumeSpec('c_none', { ...ctx, cmd: 'aider' }).seedPrompt).toBeUndefined()
})
