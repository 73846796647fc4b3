import { randomUUID } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { gitDiff } from './diff.ts'
import { ReviewService } from './review.ts'
import { folderAt, testRepo } from './testing.ts'

const path = 'заметка.txt'

async function startReview() {
  const repo = testRepo({ 'a.txt': '' })
  repo.write({ [path]: 'привет\nмир' })
  const journals = folderAt(join(repo.home, 'reviews'))
  const { revision, fileRevision, diffRevision } = await gitDiff(repo.root, path, { staged: false })
  const anchor = { path, staged: false, side: 'new', line: 2, revision, fileRevision, diffRevision }
  const input = { id: randomUUID(), anchor, text: ' не "так" ' }
  const reviews = new ReviewService(journals.root)
  const comment = await reviews.add(repo.root, input)
  return { repo, root: repo.root, journals, journal: readdirSync(journals.root)[0] ?? '', reviews, input, comment }
}

test('a comment is stored once, handed over while its diff holds, and fresh again when an edit is undone', async () => {
  const { repo, root, reviews, input, comment } = await startReview()
  expect(input.anchor.diffRevision).toBe('565fbf39a922d4ed105a46435fc35dab5a4b712f6d1f9a3f7c531172152c9708')
  expect(await reviews.add(root, input)).toEqual(comment)
  repo.write({ 'a.txt': 'другое' })
  repo.git('commit', '-am', 'чужая работа')
  expect(await reviews.list(root, path)).toEqual([comment])
  expect(await reviews.feedback(root, [input.id])).toMatch(/\n\nзаметка\.txt, строка 2\n> мир\nне "так"$/)

  repo.write({ [path]: 'строка агента\nпривет\nмир', 'web/a.txt': '' })
  repo.git('add', '-A')
  repo.git('commit', '-m', 'коммит агента')
  for (const folder of [root, repo.path('web')]) {
    expect(await reviews.list(folder)).toMatchObject([{ stale: false, anchor: { line: 3 } }])
  }
  repo.write({ [path]: 'привет' })
  expect(await reviews.list(root)).toMatchObject([{ stale: true }])
  expect(await reviews.feedback(root, [input.id])).toContain('строка 2; с тех пор она изменилась\n')
  repo.write({ [path]: 'привет\nмир' })
  expect(await reviews.list(root)).toMatchObject([{ stale: false }])
  await reviews.resolve(root, input.id, true)
  await expect(reviews.feedback(root, [input.id])).rejects.toThrow('Замечания устарели или уже закрыты.')
})

test('what does not fit the diff is refused', async () => {
  const { root, reviews, input } = await startReview()
  const other = (anchor: object) => ({ ...input, id: randomUUID(), anchor: { ...input.anchor, ...anchor } })
  for (const [given, error] of [
    [{ ...input, text: 'иное' }, 'Идентификатор уже использован другим замечанием'],
    [{ ...input, id: 'x' }, 'Введите замечание до 8000 символов'],
    [other({ line: 0 }), 'Выберите строку diff'],
    [other({ side: 'old' }), 'Строки нет в показанном diff'],
    [other({ diffRevision: '0' }), 'Diff изменился.'],
    [other({ path: '../x' }), 'Недопустимый путь'],
  ] as const) {
    await expect(reviews.add(root, given)).rejects.toThrow(error)
  }
  expect(await reviews.list(root)).toHaveLength(1)
})

test('a comment that was begun before the agent committed the file is kept with the line that the user saw', async () => {
  const { repo, root, reviews, input } = await startReview()
  const late = { ...input, id: randomUUID(), quote: 'мир' }
  repo.write({ [path]: 'привет\nмир\nещё' })
  await expect(reviews.add(root, late)).rejects.toThrow('Diff изменился.')
  repo.git('add', '-A')
  repo.git('commit', '-m', 'коммит агента')
  await reviews.add(root, late)
  expect((await reviews.list(root)).at(-1)).toMatchObject({ quote: 'мир', stale: false, anchor: { line: 2 } })
})

test('a comment on one entry of a list goes to no other when entries come, go or change', async () => {
  const { repo, root, reviews } = await startReview()
  const write = (...prices: number[]) =>
    repo.write({ 'list.ts': prices.map((price) => `{\n  price: ${price},\n  active: true,\n},\n`).join('') })
  write(10, 20, 30)
  const { revision, fileRevision, diffRevision } = await gitDiff(root, 'list.ts', { staged: false })
  const anchor = { path: 'list.ts', staged: false, side: 'new', line: 7, revision, fileRevision, diffRevision }
  await reviews.add(root, { id: randomUUID(), anchor, text: 'убери' })
  for (const [prices, line] of [
    [[5, 10, 20, 30], 11],
    [[20, 30], 3],
    [[10, 20, 30, 40], 7],
    [[10, 25, 30], undefined],
  ] as const) {
    write(...prices)
    const [found] = await reviews.list(root, 'list.ts')
    expect(found?.stale ? undefined : found?.anchor.line).toBe(line)
  }
})

test.each([
  ['on what is staged', true, 11],
  ['that was begun before the agent had added and committed another entry', false, undefined],
])('a comment on an entry of a list %s goes to no other', async (_, staged, line) => {
  const { repo, root, reviews } = await startReview()
  const write = (...prices: number[]) =>
    repo.write({ 'list.ts': prices.map((price) => `{\n  price: ${price},\n  active: true,\n},\n`).join('') })
  write(10, 20, 30)
  if (staged) repo.git('add', 'list.ts')
  const agentGoesOn = () => write(5, 10, 20, 30)
  if (staged) agentGoesOn()
  const { revision, fileRevision, diffRevision } = await gitDiff(root, 'list.ts', { staged })
  const anchor = { path: 'list.ts', staged, side: 'new', line: 7, revision, fileRevision, diffRevision }
  const add = () => reviews.add(root, { id: randomUUID(), anchor, text: 'убери', quote: '  active: true,' })
  if (staged) {
    const { id } = await add()
    expect((await reviews.list(root, 'list.ts'))[0]).toMatchObject({ stale: false, anchor: { line: 7 } })
    expect(await reviews.feedback(root, [id])).toContain('list.ts, строка 11\n')
  } else agentGoesOn()
  repo.git('add', '-A')
  repo.git('commit', '-m', 'коммит агента')
  if (!staged) await add()
  const [found] = await reviews.list(root, 'list.ts')
  expect(found?.stale ? undefined : found?.anchor.line).toBe(line)
})

test('only comments closed over a month ago make room in a full journal, and a damaged one is never replaced', async () => {
  const { root, reviews, input, comment, journals, journal } = await startReview()
  const addAfter = (days: number, version = 1) => {
    const comments = [{ ...comment, resolvedAt: Date.now() - days * 86_400_000 }, ...Array(4999).fill(comment)]
    journals.write({ [journal]: JSON.stringify({ version, root, comments }) })
    return reviews.add(root, { ...input, id: randomUUID() })
  }
  await expect(addAfter(29)).rejects.toThrow('Лимит журнала замечаний: 5000')
  await expect(addAfter(31)).resolves.toMatchObject({ quote: 'мир' })
  await expect(addAfter(31, 2)).rejects.toThrow('Повреждён журнал замечаний; исходный файл сохранён')
  expect(JSON.parse(journals.read(journal)).version).toBe(2)
})
