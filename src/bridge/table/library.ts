import { objectOrEmpty } from '#shared/forms'
import type { ExtensionAction, InstalledExtension } from '#shared/library'
import { list, optional, passedOn } from '../arguments.ts'
import { event, message, request, signal } from '../members.ts'

export const library = {
  /** The action "list" answers with the extensions. */
  extensionsControl: request(
    'extensions:control',
    list({ action: passedOn<ExtensionAction>() }, { input: optional(objectOrEmpty) }),
  ).answers<{ extensions?: InstalledExtension[] } | undefined>(),
  onExtensionsChanged: signal('extensions:changed'),

  catalogList: request('catalog:list', list('force')),
  catalogRefresh: request('catalog:refresh'),
  catalogStamp: request('catalog:stamp'),
  onCatalogChanged: event('catalog:changed'),

  libraryInstalled: request('library:installed', list('cwd', 'force')),
  libraryInstall: request('library:install', list('req')),
  libraryUninstall: request('library:uninstall', list('req')),
  libraryPreview: request('library:preview', list('req')),
  libraryCancel: request('library:cancel', list('itemId')),
  libraryAuditPath: request('library:auditPath'),
  libraryImportParse: request('library:import-parse', list('text')),
  libraryImportScan: request('library:import-scan'),
  libraryImportApply: request('library:import-apply', list('input')),
  onLibraryProgress: event('library:progress'),
  libraryAttachments: request('library:attachments', list('itemId', 'roots')),
  librarySetSkillVisibility: request('library:setSkillVisibility', list('req')),

  discoverySearch: request('discovery:search', list('query', 'registryQuery')),
  discoveryPlan: request('discovery:plan', list('root', 'query', 'ids', 'registryQuery')),
  discoveryList: request('discovery:list'),
  discoveryStart: request('discovery:start', list('input')),
  discoveryStop: request('discovery:stop', list('id')),
  discoveryActivate: request('discovery:activate', list('id', 'hash', 'confirmed')),
  onDiscoveryChanged: signal('discovery:changed'),

  skillsList: request('skills:list', list('roots')),
  skillsCreate: request('skills:create', list('req')),
  skillsUpdate: request('skills:update', list('req')),
  skillsDelete: request('skills:delete', list('slug', 'scope', 'root', 'workspaceId')),
  skillsRead: request('skills:read', list('req')),
  skillsSetVisibility: request('skills:setVisibility', list('req')),
  skillsSetReach: request('skills:setReach', list('req')),
  skillsSync: request('skills:sync', list('req')),
  skillsOpen: message('skills:open', list('req')),
}
