import type { CatalogItem } from '#shared/library/items'
import { type Glyph, iconOf } from './icons.ts'

const REPO = 'https://github.com/anthropics/skills'
const COMMIT = '9d2f1ae187231d8199c64b5b762e1bdf2244733d'

const SKILLS: readonly (readonly [
  slug: string,
  en: string,
  ru: string,
  summary: string,
  category: string,
  glyph: Glyph,
])[] = [
  [
    'algorithmic-art',
    'Algorithmic Art',
    'Алгоритмическое искусство',
    'Рисунки и анимация из кода на p5.js',
    'design',
    'image',
  ],
  [
    'brand-guidelines',
    'Brand Guidelines',
    'Фирменный стиль',
    'Оформляет работы в цветах и шрифтах Anthropic',
    'design',
    'pen',
  ],
  ['canvas-design', 'Canvas Design', 'Дизайн на холсте', 'Плакаты и иллюстрации в PNG и PDF', 'design', 'image'],
  ['claude-api', 'Claude API', 'Claude API', 'Программы, которые обращаются к моделям Claude', 'ai', 'code'],
]

export const skills: CatalogItem[] = SKILLS.map(([slug, en, ru, summary, category, glyph]) => ({
  id: `skill:${slug}`,
  kind: 'skill',
  slug,
  title: { en, ru },
  summary: { ru: summary },
  icon: iconOf(glyph, category),
  category,
  tags: ['skill', 'anthropic', category],
  vendor: { name: 'Anthropic', verified: true, firstParty: true },
  license: 'Apache-2.0',
  homepage: `${REPO}/tree/${COMMIT}/skills/${slug}`,
  repo: REPO,
  popularity: {},
  updatedAt: null,
  runtime: 'none',
  inputs: [],
  install: {
    via: 'skill-copy',
    source: { type: 'git-subdir', url: `${REPO}.git`, path: `skills/${slug}`, sha: COMMIT },
    target: `~/.claude/skills/${slug}`,
    codexPaths: [`~/.agents/skills/${slug}`],
  },
  pins: { gitSha: COMMIT },
  safety: {
    toolCount: null,
    toolsHash: '',
    notes: 'Скилл — это папка с инструкциями, он ничего не запускает сам.',
  },
}))
