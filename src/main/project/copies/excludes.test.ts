import { expect, test } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { excludeGenerated } from './excludes.ts'

/** With a submodule in it only git itself reads the index. */
test.each([false, true])(
  'what a project has in its history stays visible, with a submodule: %s',
  async (hasSubmodule) => {
    const repo = testRepo({
      'hugo.toml': '',
      'public/index.html': '',
      'docs/_site/два слова.html': '',
      'tools/.claude/worktrees/x/a.ts': '',
      // These only look alike.
      'web/node_modules': '',
      '.venv.txt': '',
      'x.pycache/a': '',
      'lib/resources/_gen/a': '',
    })
    if (hasSubmodule) repo.git('update-index', '--add', '--cacheinfo', `160000,${repo.head()},module`)
    await excludeGenerated(repo.root)
    const lines = repo.read('.git/info/exclude').split('\n')
    const names = ['/public', '/**/_site', '/**/.claude/worktrees', '/resources/_gen', '/**/node_modules', '/**/.venv']
    expect(names.filter((name) => lines.includes(name))).toEqual(names.slice(3))
    expect(lines).toContain('/**/__pycache__')
  },
)
