export {
  PICTURE_NOTE,
  PictureFilter,
  withPictureNotes,
  withPictureNotesSoFar,
  withShortPictures,
} from '../../common/pictures-in-text.ts';
