#include "snapshot/copy/privacy/PrivateNames.h"

#include "snapshot/copy/privacy/NameWords.h"

namespace {

using Category = SensitiveDataCategory;
using Rule = SnapshotSanitizationRule;

struct Signs {
    SensitiveFinding finding;
    /// Found anywhere in a name.
    QStringView parts;
    QStringView words;
    /// A name that ends so is meant whatever the column holds.
    QStringView endings;
};

/// The first that fits counts. The last words of a list are those of other languages.
constexpr Signs allSigns[] {
    { { Category::credential, Rule::redact,
        "Column name looks like a credential or secret and should not be copied verbatim." },
      u"accesskey accesskeyid activationkey apikey appkey authcode authkey authorizationcode backupcode "
      "certificatekey ciphertext clientkey confirmationcode connectionstring consumerkey cookie credential "
      "developerkey encryptionkey hmac licensekey masterkey merchantkey passcode passphrase passwd password "
      "privatekey recoverycode resetcode salt secret securekey securityanswer securitycode serverkey sessionid "
      "sessionkey sharedkey signingkey sshkey token totp twofactor verificationcode contrasena kennwort motdepasse "
      "passwort senha",
      u"bearer cvc cvv dsn jwt otp pass pin pw pwd totp",
      u"apikey cvc cvv otp password passwordhash pin privatekey secret securitycode token" },
    { { Category::email, Rule::fakeEmail, "Column name looks like an email address." },
      u"email emailid mailaddress replyto sentfrom sentto correo courriel",
      u"bcc cc mail",
      u"email emailaddress" },
    { { Category::ipAddress, Rule::fakeIPAddress, "Column name looks like an IP address." },
      u"forwardedfor remoteaddr",
      u"ip ipaddr ipaddress ipv",
      u"ip ipaddress" },
    { { Category::phone, Rule::fakePhone, "Column name looks like a telephone number." },
      u"contactno contactnumber homeno landline mobile msisdn officeno phone whatsapp telefon",
      u"cell fax tel",
      u"fax mobile mobileno mobilenumber phone phoneno phonenumber tel" },
    { { Category::birthDate, Rule::shiftDate, "Column name looks like a date of birth." },
      u"birthdate birthday dateofbirth geburtsdatum nacimiento naissance",
      u"dob",
      u"birth birthdate birthday birthtime birthyear dateofbirth dob geburtsdatum nacimiento naissance" },
    { { Category::identity, Rule::redact, "Column name looks like the number of a person, an account or a card." },
      u"accountholder accountno accountnumber advertisingid bankaccount card ccnumber ccowner citizenid deviceid "
      "driverlicense driverslicense drivinglicence identificationid identificationnumber identitynumber insuranceid "
      "insurancenumber lastdigits lastfour licencenumber licenseno licensenumber licenseplate macaddr medicalrecord "
      "nationalid numberplate passport passportid personalid routingnumber socialinsurance socialsecurity taxid "
      "taxnumber taxpayer taxpayerid taxvat vatid vatnumber",
      u"aadhaar bsn cpf curp dni iban idnumber imei mrn nhsnumber nie nif nin ninumber pan pesel rfc sin sinid ss "
      "ssn ssnid vat vin visa",
      u"aadhaar accountno accountnumber bsn cardno cardnumber cpf identitynumber insurancenumber mac macaddress "
      "nationalid nationalidnumber nin passportnumber routingnum routingnumber ssn ssnnum taxnumber vatnumber" },
    { { Category::personName, Rule::fakeName, "Column name looks like a person's name." },
      u"completename createdby displayname familyname firstname forename fullname givenname lastname legalname "
      "loginid loginname maidenname middlename modifiedby nickname preferredname realname screenname surname "
      "updatedby username apellido nachname prenom vorname",
      u"author fname lname login mname nick owner sender",
      {} },
    { { Category::postalAddress, Rule::redact, "Column name looks like a postal address." },
      u"address addrline apartment housenumber postalcode postcode street suburb village zipcode adress direccion "
      "strasse",
      u"addr city town zip plz",
      u"postalcode postcode zip zipcode" },
    { { Category::unknown, Rule::preserve, "Column name suggests personal or secret data." },
      u"account allerg avatar backup biometric birth bloodgroup bloodtype citizenship compensation contactperson "
      "coordinates diagnos disabilit emergencycontact encrypted ethn facebook facebookid fingerprint gender "
      "geolocation googleid hash hourlyrate income instagram latitude linkedin longitude marital maritalstatus "
      "medication nationality nextofkin oauthuid photo picture prescription recipient religio resume salary "
      "signature skype symptom telegram telegramid twitter twitterid useragent",
      u"contact icd identifier lat lng lon race sex uid wage",
      u"compensation gender hourlyrate income lat latitude lng lon longitude salary sex wage" },
};

bool fit(const Signs &signs, const NameWords &name, ColumnContent content, bool onlyAtEnd)
{
    if (name.endIn(signs.endings))
        return true;
    if (content == ColumnContent::single)
        return false;
    if (onlyAtEnd)
        return name.endIn(signs.parts) || name.endIn(signs.words);
    return name.contain(signs.parts) || name.include(signs.words)
        || (signs.finding.category == Category::personName && name.namePerson());
}

}

const SensitiveFinding *findPrivateName(const NameWords &name, ColumnContent content)
{
    const bool onlyAtEnd = content == ColumnContent::nested || name.endInAspect();
    const auto found
        = std::ranges::find_if(allSigns, [&](const Signs &signs) { return fit(signs, name, content, onlyAtEnd); });
    return found == std::end(allSigns) ? nullptr : &found->finding;
}

bool isNameOfFreeText(const NameWords &name)
{
    return !name.endInAspect()
        && (name.contain(u"biograph comment complaint customfield feedback instruction noncoded remark")
            || name.include(u"answer bio custom note reason")
            || name.endIn(u"about aboutme body change content cv data description detail history info letter memo "
                          "message metadata note object payload question reason reply response review subject text "
                          "transcript value"));
}

bool isNameBesidePerson(const NameWords &name)
{
    return name.endInPeople()
        || name.endIn(u"blog company first handle homepage initial last location middle name num number slug website");
}
