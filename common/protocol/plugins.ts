import type { ModManifest } from '../plugins/manifest.ts';

/** GET /api/skills */
export interface SkillListReply {
  ok: true;
  skills: SkillRecord[];
}

export interface SkillRecord {
  /** The skill's id. For a plug-in's skill, the plug-in's id and the skill's path in there, with slashes. */
  id: string;
  name: string;
  description: string;
  /** "local" for a skill that the user has installed by itself, "mod" for a plug-in's. */
  source: 'local' | 'mod';
  /** The id of the plug-in that brings the skill. */
  owner?: string;
}

/** GET /api/skills/<id>/content, the id encoded as one segment. */
export interface SkillContentReply {
  ok: boolean;
  /** The name of the skill's file. */
  name?: string;
  text?: string;
  /** Whether the skill's folder holds more files, to which the text may refer. */
  hasOtherFiles?: boolean;
  message?: string;
}

/** GET /api/plugins, and /mods/index.json */
export interface PluginListReply {
  ok: true;
  plugins: ModManifest[];
  /** The outcome for each package in `mods/` that was unpacked for this reply, or couldn't be. */
  installResults: { zip: string; ok: boolean; error?: string }[];
  /** The time of the reply, in ISO 8601. */
  generatedAt: string;
}

/**
 * POST /api/plugins/install?name=<file name>, with the zip's bytes as the body, and DELETE /api/plugins/<id>.
 * The message is for the user, also when it went well.
 */
export interface PluginChangeReply {
  ok: boolean;
  message?: string;
  /** The id of the plug-in that is installed now. */
  id?: string;
  /** How many of the package's files were written, and how many refused. */
  files?: number;
  skipped?: number;
  /** The id of the plug-in that is deleted now. */
  deleted?: string;
}

/** GET /api/plugins/<id>/readme */
export interface PluginReadmeReply {
  ok: boolean;
  /** The name of the README's file. */
  name?: string;
  text?: string;
  /** Contains "没有 README" when the plug-in has none. */
  message?: string;
}

/**
 * POST /api/plugins/open-folder opens `mods/` in the computer's file manager, `?id=<folder or id>` the folder of a
 * plug-in, `&sub=<path>` one inside that. `?dir=1` only lists `mods/`.
 */
export interface PluginFolderReply {
  ok: boolean;
  path?: string;
  entries?: { name: string; dir: boolean }[];
  message?: string;
}
