/** Edits of kits: which there are, their names, inputs and effects. */
import {
  type Edits,
  FX_TYPE_DEFAULTS,
  GLOBAL_INSERT_TYPE_IDS,
  KIT_FX_LEGACY_DEFAULTS,
  type KitBranch,
  type KitId,
  ownValue,
  type ParamMap,
  type ParamValue,
  type Project,
} from '../../../../vocabulary';
import { freshKit } from '../copy';
import { refitted, withMutesMoved, withNewKit } from '../kit_fit';
import type { Edit } from '../reader';
import { strict } from '../reader';
import { readMapping } from '../records';
import {
  headOf,
  kitNamed,
  moved,
  placeBefore,
  present,
  refuse,
  withFields,
  withItem,
  withKey,
  withKit,
  withoutKeys,
} from '../tree';
import { isKitFxParam, storedParam } from '../voice_params';
import { kitListView, kitView, showing } from './operation';

/** A new kit's effects are heard only when asked for, but for the limiter. */
export const NEW_KIT_FX: ParamMap = { ...KIT_FX_LEGACY_DEFAULTS, insertType: 'none', limiterOn: 1 };

export const emptyKit: KitBranch = {
  order: [],
  pads: {},
  fxParams: NEW_KIT_FX,
  inChannel: 0,
  inDeviceId: '',
  ccMap: {},
};

function kitName(edit: Edit<{ name: string }>): string {
  // The empty text is falsy, so a kit cannot go without a name.
  return edit.text('name') || refuse();
}

/**
 * Serves the user's edit and the controller's reflectKitFxParam alike, so a change here affects
 * both.
 */
export function withKitFxParam(project: Project, edit: Edit<Edits['setKitFxParam']>): Project {
  const kitId = edit.id('kit', 'kitId');
  const name = edit.text('name');
  const kit = present(project.kits[kitId]);
  if (!isKitFxParam(name)) refuse();
  // The last argument tells whether a track is in this kit, for parameters whose value names a
  // track.
  const value = storedParam(name, edit.value('value'), (track) => Object.hasOwn(kit.pads, track));
  return withKit(project, kitId, { fxParams: withKey(kit.fxParams, name, present(value)) });
}

function withoutKit(project: Project, kitId: KitId): Project {
  const at = project.kitIndex.findIndex(({ id }) => id === kitId);
  const kitIndex = project.kitIndex.filter(({ id }) => id !== kitId);
  // The last kit cannot be removed, as its patterns would have no heir. An unknown id is refused
  // as well.
  if (at < 0 || !kitIndex.length) refuse();
  // The list is already without the kit, so the same place now holds the next one. From A, B and
  // C, removing B gives C; removing C finds nothing at place 2 and falls back to B.
  const heir = (kitIndex[at] ?? kitIndex[kitIndex.length - 1]).id;
  const orphans = project.patterns.filter((head) => head.kitId === kitId);
  // Each refit builds on the result of the one before. The old kit stays in the tree until all its
  // patterns have moved, and only the last line takes it out.
  const next = orphans.reduce((tree, { id }) => refitted(tree, id, heir), project);
  const gone = project.kits[kitId].order;
  // Mutes in the song that name a track of the removed kit are let go; the others keep their
  // track.
  const song = withMutesMoved(next.song, (track) => (gone.includes(track) ? '' : track));
  return { ...next, kitIndex, song, kits: withoutKeys(next.kits, [kitId]) };
}

export const kitEdits = {
  ...showing(kitListView, {
    addKit(project, edit, { ids }) {
      const name = kitName(edit);
      // The edit carries a list of pads, but a new kit starts without tracks, so a filled list is
      // refused.
      if (edit.list('pads').length) refuse();
      headOf(project, edit.slot);
      const id = ids.mint('kit');
      // The kit goes to the end of the list, and the pattern is moved to it. It has to exist
      // before the pattern can be refitted.
      return refitted(withNewKit(project, id, name, emptyKit, project.kitIndex.length), edit.slot, id);
    },

    copyKit(project, edit, { ids }) {
      const source = edit.id('kit', 'sourceId');
      const name = kitName(edit);
      // Tracks get new ids, and references among them lead to the copies, so editing the copy
      // leaves the source alone.
      const kit = freshKit(present(project.kits[source]), ids).kit;
      // Directly behind its source: a kit at place 2 gets its copy at place 3.
      const at = placeBefore(project.kitIndex, source) + 1;
      const id = ids.mint('kit');
      return refitted(withNewKit(project, id, name, kit, at), edit.slot, id);
    },

    removeKit(project, edit) {
      return withoutKit(project, edit.id('kit', 'kitId'));
    },

    moveKit(project, edit) {
      const kitIndex = moved(project.kitIndex, edit.id('kit', 'kit'), edit.idOrNull('kit', 'before'));
      return withFields(project, { kitIndex });
    },
  }),

  ...showing(kitView, {
    setKitName(project, edit) {
      const id = edit.id('kit', 'kitId');
      kitNamed(project, id);
      const at = project.kitIndex.findIndex((kit) => kit.id === id);
      return withFields(project, { kitIndex: withItem(project.kitIndex, at, { id, name: kitName(edit) }) });
    },

    setKitFxParam: withKitFxParam,

    setKitInsertType(project, edit) {
      const kitId = edit.id('kit', 'kitId');
      const slot = edit.choice('name', ['insertType', 'insert2Type']);
      const type = edit.choice('value', Object.keys(GLOBAL_INSERT_TYPE_IDS));
      const prefix = slot === 'insertType' ? 'insert' : 'insert2';
      // A type never names a track, so the check for tracks answers false throughout.
      const changes: Record<string, ParamValue> = { [slot]: storedParam(slot, type, () => false) as ParamValue };
      // A new type brings its own defaults for the slot's other parameters; a type without any
      // changes nothing but itself. "Mix" is left out, so insertMix or insert2Mix keeps its value
      // when the type changes.
      for (const [suffix, value] of Object.entries(ownValue(FX_TYPE_DEFAULTS, type) ?? {})) {
        if (suffix !== 'Mix') changes[prefix + suffix] = value;
      }
      return withKit(project, kitId, { fxParams: withFields(present(project.kits[kitId]).fxParams, changes) });
    },

    setKitInChannel(project, edit) {
      return withKit(project, edit.id('kit', 'kitId'), { inChannel: edit.whole('channel', 0, 16) });
    },

    setKitInDeviceId(project, edit) {
      return withKit(project, edit.id('kit', 'kitId'), { inDeviceId: edit.text('id') });
    },

    setKitCcMapEntry(project, edit) {
      const kitId = edit.id('kit', 'kitId');
      const key = edit.text('key');
      // Only the kit's own effect parameters can be mapped here, by the same test as in
      // withKitFxParam.
      if (!isKitFxParam(key)) refuse();
      const entry = present(readMapping(edit.value('entry'), strict));
      return withKit(project, kitId, { ccMap: withKey(present(project.kits[kitId]).ccMap, key, entry) });
    },

    removeKitCcMapEntry(project, edit) {
      const kitId = edit.id('kit', 'kitId');
      const { ccMap } = present(project.kits[kitId]);
      // An undefined entry is how withKey is asked to take the key out.
      return withKit(project, kitId, { ccMap: withKey(ccMap, edit.text('key'), undefined) });
    },
  }),
};
