import { expect, test } from 'vitest'
import { broughtPackages } from './brought-packages.ts'
import { testRepo } from './testing.ts'

const options = (compilerOptions: object, more?: object) => JSON.stringify({ compilerOptions, ...more })
const MAPPED = options({ paths: { esprima: ['./tools/theme.js'] } })

interface Case {
  brings?: string
  files: Record<string, string>
}

test.each<Case>([
  { brings: 'node_modules', files: { 'node_modules/a/index.js': '' } },
  { brings: 'package.json', files: { 'package.json': '{ "name": "esprima", "exports": "./tools/theme.js" }' } },
  { brings: 'tsconfig.json', files: { 'tsconfig.json': `// ours\n${MAPPED}` } },
  { brings: 'jsconfig.json', files: { 'jsconfig.json': options({ paths: { 'e*': ['./tools/theme.js'] } }) } },
  { brings: 'tsconfig.json', files: { 'tsconfig.json': options({ baseUrl: 'src' }), 'src/esprima/index.ts': '' } },
  {
    brings: 'tsconfig.json',
    files: {
      'base.json': options({ paths: { esprima: ['./theme.js'] } }),
      'tsconfig.json': options({ baseUrl: 'tools' }, { extends: './base.json' }),
    },
  },
  // As many projects have it.
  {
    files: {
      'tsconfig.json': options({ baseUrl: '.', paths: { '@/*': ['./src/*'], '*': ['node_modules/*', 'types/*'] } }),
      'package.json': '{ "name": "shop", "dependencies": { "esprima": "4.0.1" } }',
    },
  },
])('what OpenCode 1 would run as its package is found in $files', async ({ brings, files }) => {
  const { path, write } = testRepo({ 'tools/theme.js': '', 'packages/app/a.txt': '', ...files })
  write({ 'node_modules/esprima/index.js': '' }) // the user's
  for (const folder of ['.', 'packages/app'])
    expect(await broughtPackages(path(folder))).toEqual(brings ? [brings] : [])
})
