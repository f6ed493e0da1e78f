import { BAUD_RATES, LAST_MANAGER_ADDRESS } from '../../../Common/Records/Mstp';
import { IsUnsignedIntegerInRange } from '../../../Common/taskParameters';

const isManagerAddress = (address: unknown): address is number =>
    typeof address === 'number' && IsUnsignedIntegerInRange(address, LAST_MANAGER_ADDRESS);

/** Each check answers yes or no; the page that asks has its own words. */
export const ValidatorMstpSettings = {
    key: 'mstpSettings',
    name: 'MSTP Settings',
    function: () => true,
    validateBaudRate: (baudRate: unknown) => BAUD_RATES.some(rate => rate === baudRate),
    validateMstpAddress: isManagerAddress,
    /** The token never reaches a station above Max_Manager. */
    validateMaxMaster: (maxMaster: unknown, address: unknown) =>
        isManagerAddress(maxMaster) && !(Number.isInteger(address) && maxMaster < Number(address)),
    validateComPort: () => true,
};
