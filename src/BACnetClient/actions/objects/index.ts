/*
 * Maps the event name of each file, list element, object and group request to the action that
 * carries it out. The satisfies clause checks the entries against ActionTable and still keeps the
 * exact keys in the exported type.
 */
import type { ActionTable } from '../../contracts';
import * as files from './Files';
import * as listElements from './ListElements';
import * as objects from './Objects';

export const objectActions = {
    'bacnetClient:SendAtomicReadFile': files.SendAtomicReadFile,
    'bacnetClient:SendAtomicWriteFile': files.SendAtomicWriteFile,
    'bacnetClient:SendAddListElement': listElements.SendAddListElement,
    'bacnetClient:SendRemoveListElement': listElements.SendRemoveListElement,
    'bacnetClient:SendCreateObjectByType': objects.SendCreateObjectByType,
    'bacnetClient:SendCreateObjectByIdentifier': objects.SendCreateObjectByIdentifier,
    'bacnetClient:SendDeleteObject': objects.SendDeleteObject,
    'bacnetClient:SendWriteGroup': objects.SendWriteGroup,
} satisfies ActionTable;
