import { expect, test } from 'vitest'
import { parseUnifiedDiff } from './unified-diff.ts'

test('lines that look like headers stay lines, and the numbers after them stay right', () => {
  const [changed, added] = parseUnifiedDiff(
    [
      'diff --git a/a b.sql b/a b.sql',
      '--- a/a b.sql\t',
      '+++ b/a b.sql\t',
      '@@ -4,3 +4,3 @@ select',
      '--- remark',
      '+++ counter',
      '',
      ' end',
      '\\ No newline at end of file',
      'diff --git a/new b/new',
      'new file mode 100644',
      '--- /dev/null',
      '+++ b/new',
      '@@ -0,0 +1 @@',
      '+one',
      '',
    ].join('\r\n'),
  )
  expect(changed).toMatchObject({ oldPath: 'a b.sql', newPath: 'a b.sql', hunks: [{ header: 'select' }] })
  expect(changed?.hunks[0]?.lines).toEqual([
    { type: 'del', text: '-- remark', oldNo: 4 },
    { type: 'add', text: '++ counter', newNo: 4 },
    { type: 'ctx', text: '', oldNo: 5, newNo: 5 },
    { type: 'ctx', text: 'end', oldNo: 6, newNo: 6 },
    { type: 'meta', text: 'No newline at end of file' },
  ])
  expect(added).toMatchObject({ isNew: true, hunks: [{ newLines: 1, lines: [{ text: 'one', newNo: 1 }] }] })
})

test.each([
  ['', []],
  ['words\n--- a/x\t2020\n+++ b/y\n', [{ oldPath: 'x', newPath: 'y' }]],
  ['diff --git "a/x" "b/x"\nBinary files a/x and b/x differ\n', [{ newPath: 'x', binary: true }]],
])('%j', (text, files) => {
  expect(parseUnifiedDiff(text)).toMatchObject(files)
})
