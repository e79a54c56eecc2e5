// Every code with which the engine refuses. Each line here is a member of `RefusalCode`, which refusals, the window's
// sentences and its questions are checked against. Where a path is known, the refusal's data carries it as `path`.

export const INTERNAL_ERROR = 'internal';
export const UNKNOWN_METHOD = 'unknown_method';
export const INVALID_PARAMS = 'invalid_params';
export const INVALID_REQUEST = 'invalid_request';
export const NOT_FOUND = 'not_found';
/** What was asked for needs a service that is not there. */
export const NOT_AVAILABLE = 'not_available';
/** The service is still starting. */
export const NOT_READY = 'not_ready';

// Pages, folders and files
export const FILE_NOT_FOUND = 'file_not_found';
export const NAME_TAKEN = 'name_taken';
/** Nothing at this path can do what was asked. */
export const INVALID_PATH = 'invalid_path';
export const FOLDER_PAGE_RENAME = 'folder_page_rename';
export const UNSAFE_FILE_NAME = 'unsafe_file_name';
/** The operating system or the cloud refused access. */
export const PERMISSION_DENIED = 'permission_denied';
/** A dropped item is neither a file nor a folder. */
export const NOT_A_FILE = 'not_a_file';
/** A dropped folder holds the folder it is dropped into. */
export const FOLDER_CYCLE = 'folder_cycle';
export const NO_TEXT = 'no_text';
export const UNREADABLE_FILE = 'unreadable_file';
/** The write was based on a text that the file no longer holds. */
export const STALE_OVERWRITE = 'stale_overwrite';
export const INVALID_CANVAS = 'invalid_canvas';
/** An element changed without its version, so the change would lose every merge. */
export const CANVAS_VERSION_BREACH = 'canvas_version_breach';
/** The workspace's folder was renamed, moved or unmounted, or all its files were taken away at one stroke. */
export const WORKSPACE_MISSING = 'workspace_missing';

// Changes and proposals
export const UNDO_DRIFTED = 'undo_drifted';
export const UNDO_NOT_CANVAS = 'undo_not_canvas';
/** The page has a proposal whose text has not arrived on this device. */
export const PROPOSAL_TEXT_MISSING = 'proposal_text_missing';
export const CHECKPOINT_SETTLED = 'checkpoint_settled';
export const CHECKPOINT_STATUS_STANDS = 'checkpoint_status_stands';
export const CHECKPOINT_NOT_PENDING = 'checkpoint_not_pending';
export const CANVAS_CHECKPOINT_UNREADABLE = 'canvas_checkpoint_unreadable';

// Agents and their runs
export const UNKNOWN_AGENT = 'unknown_agent';
export const AGENT_INACTIVE = 'agent_inactive';
/** A definition cannot move while a run works with it. */
export const AGENT_RUNNING = 'agent_running';
export const ROUTINE_RUNNING = 'routine_running';
export const RUN_NOT_FOUND = 'run_not_found';
/** The person stopped a turn before it had a run. */
export const RUN_STOPPED = 'run_stopped';
export const THREAD_UNREADABLE = 'thread_unreadable';
export const SCHEDULE_INVALID = 'schedule_invalid';
export const AI_NOT_CONNECTED = 'ai_not_connected';
export const OWN_ENDPOINT_MODEL_FAILED = 'own_endpoint_model_failed';
/** The answer names an offer that no longer waits. */
export const OFFER_NOT_OPEN = 'offer_not_open';
/** The message named made no offer. */
export const OFFER_NOT_FOUND = 'offer_not_found';

// Agent programs of other makers
export const AGENT_MISSING = 'agent_missing';
export const AGENT_BUSY = 'agent_busy';
export const AGENT_UNRESPONSIVE = 'agent_unresponsive';
export const INSTALL_CANCELLED = 'install_cancelled';
export const REGISTRY_UNREACHABLE = 'registry_unreachable';
/** No release among the versions that we are tested with has a build for this system. */
export const NO_SUPPORTED_BUILD = 'no_supported_build';
/** A release does not say exactly which build belongs to it, so no download could be checked. */
export const REGISTRY_PIN_NOT_EXACT = 'registry_pin_not_exact';
export const REGISTRY_TARBALL_ORIGIN = 'registry_tarball_origin';
export const DOWNLOAD_FAILED = 'download_failed';
export const DOWNLOAD_MISMATCH = 'download_mismatch';
export const UNPACK_FAILED = 'unpack_failed';
/** Its data has the `sessionId` of the sign-in that goes on. */
export const SIGN_IN_RUNNING = 'sign_in_running';
export const SIGN_IN_METHOD_UNSUPPORTED = 'sign_in_method_unsupported';
export const PTY_UNAVAILABLE = 'pty_unavailable';

// Tasks and their occurrences
export const TASK_NOT_FOUND = 'task_not_found';
export const OCCURRENCE_NOT_FOUND = 'occurrence_not_found';
export const OCCURRENCE_NOT_IN_REVIEW = 'occurrence_not_in_review';
export const OCCURRENCE_NOT_AWAITING_PERSON = 'occurrence_not_awaiting_person';
export const OCCURRENCE_NOT_ASKING = 'occurrence_not_asking';
export const OCCURRENCE_NOT_FAILED = 'occurrence_not_failed';
export const OCCURRENCE_NOT_CANCELLABLE = 'occurrence_not_cancellable';
export const OCCURRENCE_STEP_HAS_NO_RUN = 'occurrence_step_has_no_run';
export const OCCURRENCE_RUN_NOT_FOUND = 'occurrence_run_not_found';
export const OCCURRENCE_HELD_ELSEWHERE = 'occurrence_held_elsewhere';

// The cloud
export const SIGNED_OUT = 'signed_out';
export const CLOUD_UNREACHABLE = 'cloud_unreachable';
/** The folder follows no cloud workspace. */
export const NOT_CONNECTED = 'not_connected';
export const ALREADY_CONNECTED = 'already_connected';
/** The cloud does not know the item yet. */
export const NOT_IN_CLOUD = 'not_in_cloud';
/** A conversation is set to run in the cloud and is not approved there. */
export const CLOUD_NOT_RUNNING = 'cloud_not_running';

// Imported packages
/** The folder into which a package was being copied went away. */
export const STAGING_LOST = 'staging-lost';
export const INSTALL_INCOMPLETE = 'install-incomplete';

// Templates
export const TEMPLATE_NOT_FOUND = 'template_not_found';
export const TEMPLATE_NOT_INSTALLED = 'template_not_installed';
export const PREVIEW_EXPIRED = 'preview_expired';
export const TEMPLATE_SETTINGS_INVALID = 'template_settings_invalid';
export const TEMPLATE_INVALID = 'template_invalid';
export const CATALOG_UNREACHABLE = 'catalog_unreachable';
