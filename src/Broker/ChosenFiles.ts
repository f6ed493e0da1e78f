import { isAbsolute } from 'node:path';
import { BrokerNames } from '../Common/BrokerNames';
import type { Task } from '../Common/Tasks';
import { procedureStarts } from './OpenRequests';

const PATH_FIELDS = ['filePath', 'currentIssuerCertificatePath', 'newIssuerCertificatePath', 'signedCertificatePath'] as const;

/**
 * A procedure reads or replaces the files that its task names, so a page must have their names from a file dialog. What is no
 * absolute path the client window refuses itself, with a better sentence.
 */
export function NamesUnchosenFile({ action, parameters }: Task, chosen?: ReadonlySet<string>): boolean {
    const namesFiles = procedureStarts.has(action) || action === BrokerNames.EVENT_BACNET_CLIENT_PROVIDE_SC_CERTIFICATE_SIGNATURE;
    return (
        namesFiles &&
        PATH_FIELDS.some(field => {
            const { [field]: given } = parameters;
            const path = typeof given === 'string' ? given.trim() : '';
            return isAbsolute(path) && !chosen?.has(path);
        })
    );
}
