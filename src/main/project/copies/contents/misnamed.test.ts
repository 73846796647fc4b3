import { expect, test } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { ignoredPaths } from '../working-tree.ts'
import { misnamedAmong } from './misnamed.ts'

test.each<[what: string, rules: string, tracked: string, made: string, found: string[]]>([
  ['of NestJS', 'logs', 'src/main.ts', 'src/logs/dto/log.ts', ['src/logs']],
  ['in plain JavaScript', 'logs', 'src/main.js', 'src/logs/index.js', ['src/logs']],
  ['of .NET', '[Rr]elease/', 'Shop/Orders/Order.cs', 'Shop/Release/Queries/All.cs', ['Shop/Release']],
  ['beside the project’s file', '[Ll]ogs/', 'Program.cs', 'Logs/AuditLog.cs', ['Logs']],
  ['in Java', 'target/', 'src/shop/order/Order.java', 'src/shop/target/Target.java', ['src/shop/target']],
  ['beside Python', 'lib/', 'web/package.json web/app/page.tsx', 'web/lib/utils.ts', ['web/lib']],
  ['of a Django application', 'parts/\ndownloads/', 'manage.py shop/a.py', 'parts/models.py', ['parts']],
  ['beside a project of Python', 'parts/\ndownloads/', 'pyproject.toml api/a.py', 'downloads/views.py', ['downloads']],
  ['in a library', 'logs', 'src/lib/index.ts', 'src/lib/logs/index.ts', ['src/lib/logs']],
  ['named one by one', '**/[Pp]ackages/*', 'Shop/Order.cs', 'Shop/Packages/Package.cs', ['Shop/Packages/Package.cs']],
  ['that Rust has generated', 'target/', 'app/src/main.rs app/Cargo.toml', 'app/target/debug/build/a/out/a.rs', []],
  ['that Gradle has generated', 'build/', 'app/build.gradle.kts app/src/A.java', 'app/build/generated/B.java', []],
  ['that sbt has generated', 'target/', 'build.sbt core/src/A.scala', 'core/target/scala-3/src_managed/B.scala', []],
  ['that CMake has tried', 'build/', 'core/a.cpp', 'core/build/CMakeFiles/4.1.0/CompilerIdCXX/B.cpp', []],
  ['of packages', 'lib/', 'layer/a.py', 'layer/lib/python3.13/site-packages/b.py', []],
  ['that Python has copied', 'build/', 'setup.py shop/a.py', 'build/lib/shop/a.py', []],
  ['that a training has copied', 'logs/', 'ml/train.py', 'ml/logs/run1/train.py', []],
  ['that are types of a build', 'lib/', 'web/src/a.ts', 'web/src/lib/a.d.ts', []],
  ['that are a bundle', 'build/', 'static/a.js', 'static/build/a.js', []],
  ['of another language', 'logs/', 'api/a.ts', 'api/logs/a.php', []],
  ['that are no sources', 'logs/', 'api/a.ts api/a.json', 'api/logs/a.json', []],
  ['that are logs', 'logs/', 'app/index.php', 'app/logs/log-2026-01-01.php', []],
  ['in a place that the rule names', 'logs/*', 'index.js', 'logs/a.js', []],
  ['in a folder inside', 'generated/', 'src/lib/a.ts', 'src/lib/generated/b.ts', []],
])('sources %s', async (_what, rules, tracked, made, found) => {
  const repo = testRepo({ '.gitignore': rules, ...Object.fromEntries(tracked.split(' ').map((path) => [path, ''])) })
  repo.write({ [made]: '' })
  expect([...(await misnamedAmong(repo.root, await ignoredPaths(repo.root)))]).toEqual(found)
})
