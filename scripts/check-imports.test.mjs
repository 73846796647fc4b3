import { expect, test } from 'vitest'
import { circlesIn, faultsOf, notAdded } from './check-imports.mjs'

test.each([
  ['pages/kit/ui/menu.tsx', "import { readFileSync } from 'node:fs'", 'needs Node'],
  ['pages/kit/ui/menu.tsx', "import { platform } from '#shared/platform'", 'needs Node'],
  ['shared/programs/settings/values.ts', "import { platform } from '#shared/platform'", 'needs Node'],
  ['pages/kit/ui/menu.tsx', "import type { Section } from '#pages/window/settings'", 'stands above pages/kit/ui'],
  ['pages/model/settings/store.ts', "const view = import('#pages/programs/terminal')", 'stands above'],
  ['main/base/platform/sounds.ts', "export {\n  runMain,\n} from '#main/app/start'", 'stands above main/base/platform'],
  ['daemon/terminals/flow.ts', "import '#main/base/platform'", 'is closed to daemon'],
  ['main/app/start/run.ts', "import { x } from '../platform/sounds.ts'", 'another subsystem'],
  [
    'pages/window/settings/view.tsx',
    "import { x } from '#pages/programs/terminal/pane'",
    'reaches into pages/programs/terminal',
  ],
  ['pages/window/settings/view.tsx', "import { x } from '#pages/programs/terminal/part'", 'pages/app only'],
  ['pages/window/settings/view.tsx', "import { fakeBridge } from '#bridge/testing'", 'tests only'],
  ['main/unlisted/index.ts', '', 'no place'],
  ['shared/base/queue.ts', "import type { Task } from '#shared/team/tasks'", 'stands above shared/base'],
  ['main/base/git/status.ts', "import type { Shell } from '#main/window/shell'", 'stands above main/base/git'],
  ['shared/team/unlisted/index.ts', '', 'no place'],
])('%s may not: %s', (file, source, fault) => {
  expect(faultsOf(file, source)).toEqual([expect.stringContaining(fault)])
})

test.each([
  ['pages/window/settings/view.tsx', "import { Button } from '#pages/kit/ui'"],
  ['pages/app/root/parts.ts', "import { part } from '#pages/programs/terminal/part'"],
  ['pages/kit/themes/themes.test.ts', "import { readFileSync } from 'node:fs'"],
  ['main/main.ts', "import { runMain } from '#main/app/start'"],
])('%s may: %s', (file, source) => {
  expect(faultsOf(file, source)).toEqual([])
})

test.each([
  ['const sleep = add(createSleep({ shell }))', 0],
  ['const sleep = add(\n  createSleep({ shell }),\n)', 0],
  ['const sleep = createSleep({ shell })', 1],
  ['  // add(createSleep({ shell }))', 1],
  ['add(createSleeper())', 1],
])('a subsystem that is wired as %j has %i faults', (wiring, count) => {
  expect(notAdded('main/programs/sleep/subsystem.ts', 'export function createSleep() {}', wiring)).toHaveLength(count)
})

test.each([
  [
    'of types',
    { 'a/one.ts': "import type { Two } from './b/two.ts'", 'a/b/two.ts': "import { type One, one } from '../one.ts'" },
    ['a/one.ts → a/b/two.ts → a/one.ts'],
  ],
  [
    'over a file that loads its view later',
    {
      'list.ts': "const View = lazy(() => import('./view.tsx'))",
      'view.tsx': "import type { Props } from './list.ts'",
    },
    ['list.ts → view.tsx → list.ts'],
  ],
  [
    'that two files reach',
    {
      '1.ts': "import './3.ts'",
      '2.ts': "import './3.ts'",
      '3.ts': "import './4.ts'",
      '4.ts': "export * from './3.ts'",
    },
    ['3.ts → 4.ts → 3.ts'],
  ],
  ['none', { '1.ts': "import './2.ts'\nimport './3.ts'", '2.ts': "import './3.ts'", '3.ts': "import 'node:fs'" }, []],
])('a circle %s', (_, sources, circles) => {
  expect(circlesIn(new Map(Object.entries(sources)))).toEqual(circles)
})

test('a record may name the types of its parts, and import nothing else from them', () => {
  const record = 'pages/programs/terminal/pane/core.ts'
  const part = ['pages/programs/terminal/pane/input.ts', "import type { PaneCore } from './core.ts'"]
  expect(circlesIn(new Map([[record, "import type { Input } from './input.ts'"], part]))).toEqual([])
  expect(circlesIn(new Map([[record, "import { createInput } from './input.ts'"], part]))).toHaveLength(1)
})
