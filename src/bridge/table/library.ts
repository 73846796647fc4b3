import { flag, idOrNothing, objectOrEmpty, pathText, text, textOnly, wholeNumber } from '#shared/base'
import type {
  AttachmentRoot,
  CatalogReply,
  CatalogSkillSwitch,
  CatalogStamp,
  DiscoveryCandidate,
  DiscoveryJournal,
  DiscoveryPlan,
  DiscoveryRun,
  DiscoveryStart,
  ExtensionAction,
  ExtensionOverview,
  ImportApplyRequest,
  ImportApplyResult,
  ImportCheck,
  ImportView,
  InstalledSnapshot,
  InstallPreview,
  InstallProgress,
  InstallRequest,
  InstallResult,
  ItemAttachment,
  MySkill,
  ReachReply,
  ReachRequest,
  SkillDraft,
  SkillPlace,
  SkillResult,
  SkillRoot,
  SkillSaved,
  SkillSource,
  SkillSwitch,
  VisibilityReply,
} from '#shared/library/items'
import { list, objectOf, optional, passedOn } from '../arguments.ts'
import { event, message, request, signal } from '../members.ts'

const installRequest = { req: objectOf<InstallRequest>() }

export const library = {
  /** Only "list" answers with the overview; what the others answer is in the extension manager. */
  extensionsControl: request(
    'extensions:control',
    list({ action: passedOn<ExtensionAction>() }, { input: optional(objectOrEmpty) }),
  ).answers<Partial<ExtensionOverview> | undefined>(),
  onExtensionsChanged: signal('extensions:changed'),

  catalogList: request('catalog:list', list({ force: optional(flag) })).answers<CatalogReply>(),
  catalogRefresh: request('catalog:refresh').answers<CatalogReply>(),
  /** The items of one part as JSON; null when another copy has taken the place of this one. */
  catalogPart: request('catalog:part', list({ copy: wholeNumber }, { part: wholeNumber })).answers<string | null>(),
  catalogStamp: request('catalog:stamp').answers<CatalogStamp | null>(),
  onCatalogChanged: event('catalog:changed').carries<{ version: string }>(),

  libraryInstalled: request(
    'library:installed',
    list({ cwd: optional(idOrNothing) }, { force: optional(flag) }),
  ).answers<InstalledSnapshot>(),
  libraryInstall: request('library:install', list(installRequest)).answers<InstallResult>(),
  libraryUninstall: request('library:uninstall', list(installRequest)).answers<InstallResult>(),
  libraryPreview: request('library:preview', list(installRequest)).answers<InstallPreview>(),
  libraryCancel: request('library:cancel', list({ itemId: text })).answers<boolean>(),
  /** The maker's page for people who write extensions; empty in a build without its address. */
  libraryPublishing: request('library:publishing').answers<string>(),
  libraryAuditPath: request('library:auditPath').answers<string>(),
  libraryImportParse: request('library:import-parse', list({ text })).answers<{
    items: ImportView[]
    notes: string[]
  }>(),
  libraryImportScan: request('library:import-scan').answers<{ items: ImportView[]; checked: ImportCheck[] }>(),
  libraryImportApply: request('library:import-apply', list({ input: objectOf<ImportApplyRequest>() })).answers<
    ImportApplyResult[]
  >(),
  onLibraryProgress: event('library:progress').carries<InstallProgress>(),
  libraryAttachments: request(
    'library:attachments',
    list({ itemId: text }, { roots: passedOn<readonly AttachmentRoot[]>() }),
  ).answers<ItemAttachment[]>(),
  librarySetSkillVisibility: request(
    'library:setSkillVisibility',
    list({ req: objectOf<CatalogSkillSwitch>() }),
  ).answers<VisibilityReply>(),

  discoverySearch: request('discovery:search', list({ query: text }, { registryQuery: optional(textOnly) })).answers<{
    candidates: DiscoveryCandidate[]
    source: string
  }>(),
  discoveryPlan: request(
    'discovery:plan',
    list(
      { root: pathText },
      { query: text },
      { ids: passedOn<readonly string[]>() },
      { registryQuery: optional(textOnly) },
    ),
  ).answers<DiscoveryPlan>(),
  discoveryList: request('discovery:list').answers<DiscoveryJournal>(),
  discoveryStart: request('discovery:start', list({ input: objectOf<DiscoveryStart>() })).answers<DiscoveryRun>(),
  discoveryStop: request('discovery:stop', list({ id: text })).answers<void>(),
  discoveryActivate: request(
    'discovery:activate',
    list({ id: text }, { hash: text }, { confirmed: flag }),
  ).answers<DiscoveryRun>(),
  onDiscoveryChanged: signal('discovery:changed'),

  skillsList: request('skills:list', list({ roots: passedOn<readonly SkillRoot[]>() })).answers<MySkill[]>(),
  skillsCreate: request('skills:create', list({ req: objectOf<SkillDraft>() })).answers<SkillSaved>(),
  skillsUpdate: request('skills:update', list({ req: objectOf<SkillDraft>() })).answers<SkillSaved>(),
  skillsDelete: request(
    'skills:delete',
    list({ slug: text }, { scope: text }, { root: optional(textOnly) }, { workspaceId: optional(textOnly) }),
  ).answers<SkillResult>(),
  skillsRead: request('skills:read', list({ req: objectOf<SkillPlace>() })).answers<SkillSource | null>(),
  skillsSetVisibility: request(
    'skills:setVisibility',
    list({ req: objectOf<SkillSwitch>() }),
  ).answers<VisibilityReply>(),
  skillsSetReach: request('skills:setReach', list({ req: objectOf<ReachRequest>() })).answers<ReachReply>(),
  skillsSync: request('skills:sync', list({ req: objectOf<SkillPlace>() })).answers<SkillResult>(),
  skillsOpen: message('skills:open', list({ req: objectOf<SkillPlace>() })),
}
