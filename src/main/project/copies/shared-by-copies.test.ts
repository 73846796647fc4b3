import { expect, test } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { composeAbove } from './shared-by-copies.ts'

test.each([
  ['services: { web: { build: ./app } }', true],
  ['services:\n  web:\n    build:\n      context: "app"\n', true],
  ['services:\n  web:\n    volumes:\n      - ./app:/srv\n', true],
  ['services:\n  db:\n    image: postgres\n    environment:\n      POSTGRES_DB: app\n', false],
  ['services: { web: { build: ./app-admin, image: our/app } }', false],
])('whether a Compose file above the project runs its code: %s', async (text, isFound) => {
  const main = testRepo({ 'a.txt': '' }, 'app')
  main.write({ '../compose.yml': text })
  expect(await composeAbove(main.root, `${main.root}-worktrees/p-1`)).toBe(isFound ? main.path('../compose.yml') : '')
})
