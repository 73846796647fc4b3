import type { Extension } from '@codemirror/state'

type Load = (ending: string) => Promise<Extension>

/** By the ending of the name. Each is loaded with the first file that needs it. */
const LANGUAGES: readonly [RegExp, Load][] = [
  [
    /^[cm]?[jt]sx?$/,
    async (ending) =>
      (await import('@codemirror/lang-javascript')).javascript({
        jsx: ending.endsWith('x'),
        typescript: ending.includes('t'),
      }),
  ],
  [/^json$/, async () => (await import('@codemirror/lang-json')).json()],
  [/^html?$/, async () => (await import('@codemirror/lang-html')).html()],
  [/^css$/, async () => (await import('@codemirror/lang-css')).css()],
  [/^md$/, async () => (await import('@codemirror/lang-markdown')).markdown()],
  [/^py$/, async () => (await import('@codemirror/lang-python')).python()],
]

/** Nothing for plain text. */
export function language(path: string): Promise<Extension> | undefined {
  const ending = /\.(\w+)$/.exec(path)?.[1]?.toLowerCase() ?? ''
  return LANGUAGES.find(([endings]) => endings.test(ending))?.[1](ending)
}
