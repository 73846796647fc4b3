import type { LibraryCatalog } from '#shared/library/items'
import { plugins } from './plugins.ts'
import { servers } from './servers.ts'
import { skills } from './skills.ts'

/** What the library offers when no newer catalog can be had. */
export const BUNDLED_CATALOG: LibraryCatalog = {
  version: '1.0.2',
  generatedAt: '2026-08-06T10:28:42+03:00',
  schema: 'yelto-library-catalog/1',
  categories: [
    'productivity',
    'development',
    'databases',
    'design',
    'monitoring',
    'payments',
    'communications',
    'ai',
    'docs',
    'security',
  ],
  items: [...plugins, ...servers, ...skills],
}
